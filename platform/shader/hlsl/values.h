#pragma once

#include "shader/hlsl/graph.h"

namespace shader::hlsl {

// What an expression comes to: the numbers of its type in a row.
struct Value {
    Ref* refs = nullptr;
    uint32_t count = 0;
    uint32_t width = 1;  // of a matrix's row; otherwise the count

    // A single number stands for as many as are asked for.
    Ref operator[](uint32_t index) const { return refs[count == 1 ? 0 : index]; }
};

// Arithmetic on whole vectors and matrices. Each operation becomes one bundle of the graph, or one for each row, and so
// in the end one instruction.
class Values {
public:
    Values(Graph& graph, Arena& arena) : graph(graph), arena_(arena) {}

    Graph& graph;

    Value make(uint32_t count, uint32_t width);
    Value make(uint32_t count) { return make(count, count); }
    Value literal(float value);
    // `function` makes each number of its index. `like` gives the shape.
    template <class Function>
    Value each(const Value& like, Function function) {
        const Value result = make(like.count, like.width);
        const bool columns = standsInColumns(like);
        const uint32_t rows = like.count / like.width;
        const uint32_t length = columns ? rows : like.width;
        for (uint32_t i = 0; i < like.count; ++i) {
            const uint32_t lane = i % length;
            if (lane % 4 == 0) graph.nextBundle();
            graph.setLane(lane);
            const uint32_t at = columns ? lane * like.width + i / rows : i;
            result.refs[at] = function(at);
        }
        return result;
    }
    template <class Function>
    Value each(const Value& a, const Value& b, Function function) {
        return each(a.count > b.count || (a.count == b.count && standsInColumns(a)) ? a : b, function);
    }

    Value add(const Value& a, const Value& b);
    Value subtract(const Value& a, const Value& b);
    Value multiply(const Value& a, const Value& b);
    Value divide(const Value& a, const Value& b);
    Value minimum(const Value& a, const Value& b);
    Value maximum(const Value& a, const Value& b);
    Value negate(const Value& a);
    Value saturate(const Value& a);
    Value absolute(const Value& a);
    Value function(Op op, const Value& a);
    Value floor(const Value& a);
    Value truncate(const Value& a);  // towards zero
    Value root(const Value& a);
    Value power(const Value& a, const Value& b);
    Value sine(const Value& a, bool cosine);
    Value arcCosine(const Value& a);
    Value arcTangent(const Value& a);
    Value dot(const Value& a, const Value& b, bool exact = false);
    Value normalize(const Value& a);

    // Tests
    Value greaterEqual(const Value& a, const Value& b);
    Value less(const Value& a, const Value& b);
    Value select(const Value& test, const Value& a, const Value& b);
    Value number(const Value& test);

    // `gradients` are two, for TextureRead::Gradient.
    Value sample(const Value& sampler, TextureShape shape, TextureRead read, const Value& coordinates,
                 const Value* gradients);

    // Gives the pixel up where a number is negative.
    void kill(const Value& a);
    std::vector<Ref> kills;
    Ref running = Graph::truth;  // whether the statement that is looked at is really reached

private:
    // Of a matrix: whether a register holds a column of it, not a row.
    bool standsInColumns(const Value& a) const {
        return a.count > a.width && a.width > 1 && graph.areOneVector(a.refs[0], a.refs[a.width]);
    }

    Arena& arena_;
};

}  // namespace shader::hlsl

/*
 * Keeps shader code in a database under numbers that other records can store, and makes Direct3D
 * shaders of it. `addShader` looks for equal code, stores it if it is new, and falls back to
 * numbers in memory when the database can't take it. `getShader` goes the other way, from a number
 * to checked code. Both share a cache of the shaders used last, so a shader pushed out is made
 * again when wanted. An empty `insert_` means that nothing more is written in this run.
 */
#include "shaders/shaderdatabase.h"

#include "foundation/hashes.h"
#include "foundation/text.h"
#include "shaders/cachefiles.h"

#include <algorithm>
#include <cstring>

namespace renderer {

namespace {

constexpr DWORD endToken = 0x0000FFFF;

// Direct3D is told no length: it reads tokens until it meets the last one, and steps over as many as a comment or a
// definition announces. Code from a file is only handed to it when that ends at the end.
bool isWholeShader(std::span<const DWORD> code, ShaderStage stage) {
    constexpr DWORD comment = 0xFFFE, defineFloats = 0x51, defineIntegers = 0x30, defineBool = 0x2F;
    constexpr DWORD operandBit = 0x80000000;
    // The upper half of the first token tells the stage, so a pixel shader in the database of
    // vertex shaders is refused as well.
    if (code.empty() || code[0] >> 16 != (stage == ShaderStage::vertex ? 0xFFFE : 0xFFFF)) return false;
    // The jumps below may lead beyond the end; the loop then stops and the code is refused.
    for (size_t at = 1; at < code.size();) {
        const DWORD token = code[at++];
        // `at` is already behind the token, so this is true only if nothing follows it.
        if (token == endToken) return at == code.size();
        // The operands of ordinary instructions have the top bit set and the next instruction has
        // not, which is how the default case finds it. Definitions need fixed steps, one register
        // and its values, because raw values can look like anything: 1.0 is 0x3F800000, without
        // the bit, and -1.0 is 0xBF800000, with it. A comment tells its length in the upper half:
        // 0x0002FFFE skips two tokens.
        switch (token & 0xFFFF) {
            case comment: at += token >> 16 & 0x7FFF; break;
            case defineFloats:
            case defineIntegers: at += 1 + 4; break;
            case defineBool: at += 1 + 1; break;
            default:
                while (at < code.size() && code[at] & operandBit) ++at;
        }
    }
    return false;
}

class CEnumerator final : public IDBShaderEnum {
public:
    explicit CEnumerator(ReleasePtr<IDatabaseStatement> statement)
        : statement_(std::move(statement)), cursor_(statement_->query()) {}

    void* query(uint32_t wanted) override { return wanted == id ? this : nullptr; }
    void reset() override {
        // Releases the old cursor first. In a single step the statement would be run again while
        // that cursor was still open on it.
        cursor_.reset();
        cursor_.reset(statement_->query());
    }
    // Leaves `digest` alone at the end. The columns are signed, and the casts keep their bits: -1
    // becomes the largest unsigned number.
    bool next(Digest* digest) override {
        if (!cursor_->next()) return false;
        *digest = {static_cast<uint64_t>(cursor_->getInteger(0)), static_cast<uint64_t>(cursor_->getInteger(1))};
        return true;
    }

private:
    // Must stay before the cursor: members are made in this order and destroyed in reverse, and
    // the cursor comes from the statement.
    ReleasePtr<IDatabaseStatement> statement_;
    ReleasePtr<IDatabaseCursor> cursor_;
};

// What differs between the two kinds of shaders, so that `CDBType1` is written once.
template <typename Shader>
struct Traits;

template <>
struct Traits<IDirect3DVertexShader9> {
    static constexpr ShaderStage stage = ShaderStage::vertex;
    static constexpr const char* module = "dbvertexshader";
    static constexpr const char* label = "VSManager (vs_";
    static constexpr auto create = &IDirect3DDevice9::CreateVertexShader;
};

template <>
struct Traits<IDirect3DPixelShader9> {
    static constexpr ShaderStage stage = ShaderStage::pixel;
    static constexpr const char* module = "dbpixelshader";
    static constexpr const char* label = "PSManager (ps_";
    static constexpr auto create = &IDirect3DDevice9::CreatePixelShader;
};

}  // namespace

// The database

struct ShaderDatabase::Digest {
    // Cuts the 16 bytes of the MD5 into two halves that fit the integer columns. Stored rows are
    // found by these numbers, so another way of cutting would make all of them unfindable.
    explicit Digest(std::span<const DWORD> code) {
        const MD5Digest digest = computeMD5(code.data(), code.size_bytes());
        std::memcpy(&low, digest.data(), 8);
        std::memcpy(&high, digest.data() + 8, 8);
    }

    int64_t low, high;
};

ShaderDatabase::ShaderDatabase(const RendererDevice& device, IVfs& vfs, IDatabaseService& databases, ShaderStage stage,
                               std::string level)
    : device_(device), vfs_(vfs), databases_(databases), stage_(stage), level_(std::move(level)) {
    const WText path = u"cache/" + latin1ToWide(name()) + u".db";
    CSafeStringW nativePathHolder(nativePath_);
    const bool located = vfs.getNativePath(path.c_str(), &nativePathHolder);
    if (located) database_.reset(databases.openDatabase(nativePath_.c_str()));

    int64_t count = 0;
    // Stops at the first step that fails. Counting the rows also shows that the table can be read,
    // before anything relies on it.
    const bool usable = database_ &&
                        database_->execute(
                            "CREATE TABLE IF NOT EXISTS data (id INTEGER PRIMARY KEY AUTOINCREMENT, hash1 INTEGER, "
                            "hash2 INTEGER, data BLOB)") &&
                        database_->execute("CREATE INDEX IF NOT EXISTS hash ON data (hash1,hash2)") &&
                        database_->queryInteger("SELECT COUNT(*) FROM data", &count);
    // A damaged file is an error for the caller. Any other trouble only costs the storing: the
    // statements below stay empty, and the other methods take that as a sign to work in memory.
    if (!usable) {
        if (located && databases.isDatabaseDamaged(nativePath_.c_str()))
            throw InitError("can't open database " + name());
        device_.log("Can't open database " + name() + ": its shaders are kept in memory", LogLevel::error);
        database_.reset();
        return;
    }
    device_.log("Opened database " + name() + " (" + std::to_string(count) + " entries)", LogLevel::information);

    findById_ = prepare("SELECT data,hash1,hash2 FROM data WHERE id=? LIMIT 1");
    // No limit here, as different codes could share a digest; `findStored` compares them all.
    findByDigest_ = prepare("SELECT id,data FROM data WHERE hash1=? AND hash2=?");
    insert_ = prepare("INSERT INTO data (id,hash1,hash2,data) VALUES(?,?,?,?)");
}

std::string ShaderDatabase::name() const {
    return (stage_ == ShaderStage::vertex ? "vs" : "ps") + level_;
}

ReleasePtr<IDatabaseStatement> ShaderDatabase::prepare(const char* sql) const {
    ReleasePtr<IDatabaseStatement> statement(database_ ? database_->prepare(sql) : nullptr);
    // Also reached without a database, so `enumerate` throws when shaders are only kept in memory.
    if (!statement) throw InitError("can't open database " + name());
    return statement;
}

uint32_t ShaderDatabase::findOrAddCode(std::span<const DWORD> code) {
    const Digest digest(code);
    // 0 stands for "none" in both calls; the numbers that the database gives start at 1.
    if (const uint32_t id = findStored(code, digest)) return id;
    if (const uint32_t id = store(code, digest)) return id;
    // The search starts from the digest and not from a counter, so that equal code begins at the
    // same number. If that one holds other code, the next is tried, until the same code or a free
    // number turns up.
    for (uint32_t id = unstoredNumber(digest.low);; id = unstoredNumber(id + 1)) {
        // Creates an empty entry for a new number, which is how a free one is recognised.
        std::vector<DWORD>& kept = unstored_[id];
        if (kept.empty()) kept.assign(code.begin(), code.end());
        if (!std::ranges::equal(kept, code)) continue;
        missing_.erase(id);  // a record of an earlier run may have wanted it
        return id;
    }
}

uint32_t ShaderDatabase::findStored(std::span<const DWORD> code, const Digest& digest) {
    if (!findByDigest_) return 0;
    findByDigest_->bindInt64(1, digest.low);
    findByDigest_->bindInt64(2, digest.high);
    const ReleasePtr<IDatabaseCursor> row(findByDigest_->query());
    std::string stored;
    while (row->next()) {
        CSafeString holder(stored);
        row->getBytes(1, &holder);
        // Equal digests are no proof, so the bytes decide. The sizes come first, as `memcmp` must
        // not read beyond the shorter one.
        if (stored.size() == code.size_bytes() && std::memcmp(stored.data(), code.data(), stored.size()) == 0)
            return static_cast<uint32_t>(row->getInteger(0));
    }
    return 0;
}

uint32_t ShaderDatabase::store(std::span<const DWORD> code, const Digest& digest) {
    if (!insert_) return 0;
    int64_t id = 0;
    // A null id lets the database choose, and AUTOINCREMENT does not give a deleted row's number
    // again. The last id may only be asked for after the insertion, which the order of the chain
    // ensures.
    const bool stored = insert_->bindNull(1) && insert_->bindInt64(2, digest.low) &&
                        insert_->bindInt64(3, digest.high) &&
                        insert_->bindBlob(4, code.data(), static_cast<uint32_t>(code.size_bytes())) &&
                        insert_->execute() && database_->queryInteger("SELECT last_insert_rowid()", &id);
    if (stored) return static_cast<uint32_t>(id);
    // Each further try might wait for whoever has locked the file.
    device_.log("Can't write to database " + name() + ": new shaders are kept in memory", LogLevel::error);
    // From here on this method returns 0 at once, and `findOrAddCode` keeps new code in memory.
    insert_.reset();
    if (databases_.isDatabaseDamaged(nativePath_.c_str())) giveUpCaches(vfs_);
    return 0;
}

std::vector<DWORD> ShaderDatabase::readWanted(uint32_t id) {
    // A number that failed once is not looked up again, which saves the query and a message for
    // each further request.
    if (missing_.contains(id)) return {};
    std::vector<DWORD> code = readCode(id);
    if (!code.empty()) return code;
    missing_.insert(id);
    // Only a row that is truly gone counts. A damaged one still occupies its number, so no other
    // shader can get it. Numbers from `firstUnstoredNumber` on were never in the database.
    if (insert_ && id < firstUnstoredNumber && !isStored(id)) {
        // A database can lose its newest shaders when the power fails. It would give their numbers to others, and all
        // records that name them would lead to those.
        device_.log(
            "Shader " + std::to_string(id) + " of database " + name() + " is gone: the next start makes all anew",
            LogLevel::error);
        // Stops insertions at once, so that this run can't give the lost number to another shader
        // either.
        insert_.reset();
        giveUpCaches(vfs_);
    }
    return {};
}

bool ShaderDatabase::isStored(uint32_t id) const {
    // Needs no test for null: the only caller has checked `insert_`, which is prepared after this
    // statement.
    findById_->bindInt64(1, id);
    return ReleasePtr<IDatabaseCursor>(findById_->query())->next();
}

std::vector<DWORD> ShaderDatabase::readCode(uint32_t id) {
    // Code in memory needs no check, as it came from `findOrAddCode` in this run.
    if (const auto kept = unstored_.find(id); kept != unstored_.end()) return kept->second;
    if (!findById_) return {};
    findById_->bindInt64(1, id);
    const ReleasePtr<IDatabaseCursor> row(findById_->query());
    if (!row->next()) return {};
    std::string bytes;
    CSafeString holder(bytes);
    row->getBytes(0, &holder);
    // Rounds down: 10 bytes give 2 tokens, and the test for a remainder below refuses them. The
    // bytes are copied as `char`, since a string need not be aligned for `DWORD`.
    std::vector<DWORD> code(bytes.size() / sizeof(DWORD));
    std::copy_n(bytes.data(), code.size() * sizeof(DWORD), reinterpret_cast<char*>(code.data()));
    const Digest digest(code);
    // The digest shows whether the bytes are still those that were stored; `isWholeShader` then
    // asks whether Direct3D can read them to their end.
    const bool unchanged = row->getInteger(1) == digest.low && row->getInteger(2) == digest.high;
    if (bytes.size() % sizeof(DWORD) == 0 && unchanged && isWholeShader(code, stage_)) return code;
    device_.log("Shader " + std::to_string(id) + " of database " + name() + " is damaged", LogLevel::error);
    return {};
}

std::unique_ptr<IDBShaderEnum> ShaderDatabase::enumerate() {
    // Has a statement of its own, so walking through it does not disturb the lookups. Shaders kept
    // in memory are not among the rows.
    return std::make_unique<CEnumerator>(prepare("SELECT hash1,hash2 FROM data ORDER BY id"));
}

// The shaders

template <typename Shader>
CDBType1<Shader>::CDBType1(RendererDevice& device, IVfs& vfs, IDatabaseService& databases, std::string level)
    : ShaderDatabase(device, vfs, databases, Traits<Shader>::stage, std::move(level)), device_(device) {}

template <typename Shader>
ComPtr<Shader> CDBType1<Shader>::getShader(uint32_t id) {
    // May return a null that `create` has left here: a shader that could not be made is not tried
    // again on each request.
    if (const ComPtr<Shader>* shader = loaded_.find(id)) return *shader;
    const std::vector<DWORD> code = readWanted(id);
    return code.empty() ? nullptr : create(id, code, 63);
}

template <typename Shader>
ComPtr<Shader> CDBType1<Shader>::addShader(std::span<const DWORD> code, uint32_t* id) {
    const uint32_t found = findOrAddCode(code);
    // Set before the shader is made, so the caller has the number even if that fails.
    if (id) *id = found;
    // Unlike `getShader`, this tries again after a failure. The caller gets a reference of its
    // own, so the shader outlives being pushed out of the cache.
    if (const ComPtr<Shader>* shader = loaded_.find(found); shader && *shader) return *shader;
    return create(found, code, 39);
}

template <typename Shader>
ComPtr<Shader> CDBType1<Shader>::create(uint32_t id, std::span<const DWORD> code, unsigned line) {
    ComPtr<Shader> shader;
    device_.createWithRecovery(RendererDevice::Recovery::retry, {Traits<Shader>::module, line},
                               [&] { return (device_.device()->*Traits<Shader>::create)(code.data(), shader.put()); });
    // Stored even when null, which `getShader` relies on.
    loaded_.add(id, shader);
    return shader;
}

template <typename Shader>
void CDBType1<Shader>::logStatistics() const {
    device_.log(Traits<Shader>::label + level() + "): Peak loaded: " + std::to_string(loaded_.peak()),
                LogLevel::statistics);
}

// The templates are defined in this file alone, so other files can link only to the two kinds made
// here.
template class CDBType1<IDirect3DVertexShader9>;
template class CDBType1<IDirect3DPixelShader9>;

}  // namespace renderer

#include "host/database.h"

#include <sqlite3.h>
#include <system.h>

#include <memory>
#include <string>

namespace host {

namespace {

// Other processes may use the same file: this is how long a statement waits for them.
constexpr int patienceInMilliseconds = 10'000;

// An open database. Statements share it and cursors share their statement, so that all may be released in any order.
class Connection {
public:
    Connection(const std::string& path, ILogger* logger, int flags = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE)
        : logger_(logger) {
        // A failed opening leaves a connection too, which holds the reason.
        check(sqlite3_open_v2(path.c_str(), &handle_, flags, nullptr));
        sqlite3_busy_timeout(handle_, patienceInMilliseconds);
    }
    ~Connection() { sqlite3_close_v2(handle_); }
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    sqlite3* handle() const { return handle_; }

    // Whether a call succeeded. The reason of a failure goes to the log, because the renderer's interface has no room
    // for it.
    bool check(int result) const {
        const bool good = result == SQLITE_OK || result == SQLITE_ROW || result == SQLITE_DONE;
        if (!good && logger_)
            logger_->log((std::string("Database error: ") + sqlite3_errmsg(handle_)).c_str(), LogLevel::error);
        return good;
    }

    // SQLite looks into the file only when somebody asks for its content.
    bool isReadable() const { return execute("SELECT COUNT(*) FROM sqlite_master"); }

    bool execute(const char* sql) const { return check(sqlite3_exec(handle_, sql, nullptr, nullptr, nullptr)); }

    std::shared_ptr<sqlite3_stmt> prepare(const char* sql) const {
        sqlite3_stmt* statement = nullptr;
        check(sqlite3_prepare_v2(handle_, sql, -1, &statement, nullptr));
        return statement ? std::shared_ptr<sqlite3_stmt>(statement, sqlite3_finalize) : nullptr;
    }

private:
    sqlite3* handle_ = nullptr;
    ILogger* logger_;
};

class Cursor final : public IDatabaseCursor {
public:
    Cursor(std::shared_ptr<Connection> connection, std::shared_ptr<sqlite3_stmt> statement)
        : connection_(std::move(connection)), statement_(std::move(statement)) {
        sqlite3_reset(statement_.get());
    }
    ~Cursor() override { sqlite3_reset(statement_.get()); }

    void* query(uint32_t) override { return nullptr; }

    bool next() override {
        // A step behind the last row would begin anew.
        if (ended_) return false;
        const int result = sqlite3_step(statement_.get());
        connection_->check(result);
        ended_ = result != SQLITE_ROW;
        return !ended_;
    }

    int64_t getInteger(uint32_t column) override {
        return sqlite3_column_int64(statement_.get(), static_cast<int>(column));
    }

    void getBytes(uint32_t column, ISafeString* bytes) override {
        const void* data = sqlite3_column_blob(statement_.get(), static_cast<int>(column));
        const int size = sqlite3_column_bytes(statement_.get(), static_cast<int>(column));
        bytes->assign(size > 0 ? static_cast<const char*>(data) : "", static_cast<uint32_t>(size));
    }

private:
    std::shared_ptr<Connection> connection_;
    std::shared_ptr<sqlite3_stmt> statement_;
    bool ended_ = false;
};

class Statement final : public IDatabaseStatement {
public:
    Statement(std::shared_ptr<Connection> connection, std::shared_ptr<sqlite3_stmt> statement)
        : connection_(std::move(connection)), statement_(std::move(statement)) {}

    void* query(uint32_t) override { return nullptr; }
    void reset() override { sqlite3_reset(statement_.get()); }

    bool bindBlob(uint32_t parameter, const void* data, uint32_t size) override {
        // Without an address SQLite stores no value at all in place of an empty one.
        return connection_->check(sqlite3_bind_blob64(statement_.get(), static_cast<int>(parameter), size ? data : "",
                                                      size, SQLITE_TRANSIENT));
    }
    bool bindInt64(uint32_t parameter, int64_t value) override {
        return connection_->check(sqlite3_bind_int64(statement_.get(), static_cast<int>(parameter), value));
    }
    bool bindInt32(uint32_t parameter, int32_t value) override { return bindInt64(parameter, value); }
    bool bindNull(uint32_t parameter) override {
        return connection_->check(sqlite3_bind_null(statement_.get(), static_cast<int>(parameter)));
    }

    IDatabaseCursor* query() override { return new Cursor(connection_, statement_); }

    bool execute() override {
        const bool done = connection_->check(sqlite3_step(statement_.get()));
        sqlite3_reset(statement_.get());
        return done;
    }

private:
    std::shared_ptr<Connection> connection_;
    std::shared_ptr<sqlite3_stmt> statement_;
};

class Database final : public IDatabase {
public:
    explicit Database(std::shared_ptr<Connection> connection) : connection_(std::move(connection)) {}

    void* query(uint32_t) override { return nullptr; }
    bool execute(const char* sql) override { return connection_->execute(sql); }

    IDatabaseStatement* prepare(const char* sql) override {
        auto statement = connection_->prepare(sql);
        return statement ? new Statement(connection_, std::move(statement)) : nullptr;
    }

    bool queryInteger(const char* sql, int64_t* value) override {
        const auto statement = connection_->prepare(sql);
        if (!statement) return false;
        Cursor cursor(connection_, statement);
        if (!cursor.next()) return false;
        *value = cursor.getInteger(0);
        return true;
    }

private:
    std::shared_ptr<Connection> connection_;
};

// What makes SQLite read a file without any other beside it.
std::string unchangingFile(const std::string& path) {
    std::string uri = "file:";
    for (const char character : path) {
        if (character == '%' || character == '?' || character == '#') {
            constexpr char digits[] = "0123456789ABCDEF";
            uri += {'%', digits[character >> 4], digits[character & 15]};
        } else {
            uri += character;
        }
    }
    return uri + "?immutable=1";
}

}  // namespace

IDatabase* openDatabase(const WChar* nativePath, ILogger* logger) {
    const std::string path = platform::nativePath(nativePath);
    auto connection = std::make_shared<Connection>(path, logger);
    if (!connection->isReadable()) {
        // On a full disk there is no room for the files that SQLite shares with other processes.
        if (sqlite3_errcode(connection->handle()) == SQLITE_BUSY) return nullptr;
        connection = std::make_shared<Connection>(unchangingFile(path), logger, SQLITE_OPEN_READONLY | SQLITE_OPEN_URI);
        return connection->isReadable() ? new Database(std::move(connection)) : nullptr;
    }
    // The renderer adds its shaders one by one. With a log beside the file none of them waits for the disk.
    connection->execute("PRAGMA journal_mode=WAL; PRAGMA synchronous=NORMAL");
    return new Database(std::move(connection));
}

bool isDatabaseDamaged(const WChar* nativePath) {
    const Connection connection(platform::nativePath(nativePath), nullptr);
    sqlite3_busy_timeout(connection.handle(), 0);  // one that is locked is in use, so it is sound
    const auto check = connection.prepare("PRAGMA quick_check(1)");
    if (check && sqlite3_step(check.get()) == SQLITE_ROW)
        return std::string_view(reinterpret_cast<const char*>(sqlite3_column_text(check.get(), 0))) != "ok";
    const int error = sqlite3_errcode(connection.handle());
    return error == SQLITE_CORRUPT || error == SQLITE_NOTADB;
}

}  // namespace host

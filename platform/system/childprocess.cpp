#include <system.h>

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <csignal>
#include <stdexcept>
#include <thread>

extern "C" {  // the header forgets it
#include <sys/pidfd.h>
}

namespace platform {

namespace {

void closeDescriptor(int& descriptor) {
    if (descriptor >= 0) close(descriptor);
    descriptor = -1;
}

template <typename Call>
auto retryInterrupted(Call call) {
    auto result = call();
    while (result < 0 && errno == EINTR) result = call();
    return result;
}

// The end of a child, as its exit code. Another part of the host may have collected it before us.
int collect(int process) {
    int status = 0;
    const int collected = retryInterrupted([&] { return waitpid(process, &status, 0); });
    return collected == process && WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

// What a child starts with: its own standard streams, folder and signals, and nothing else of this process.
class SpawnSettings {
public:
    SpawnSettings() {
        posix_spawn_file_actions_init(&actions);
        posix_spawnattr_init(&attributes);
        sigset_t signals;
        sigemptyset(&signals);
        posix_spawnattr_setsigmask(&attributes, &signals);
        sigaddset(&signals, SIGPIPE);
        posix_spawnattr_setsigdefault(&attributes, &signals);
        posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    }
    ~SpawnSettings() {
        posix_spawn_file_actions_destroy(&actions);
        posix_spawnattr_destroy(&attributes);
    }
    SpawnSettings(const SpawnSettings&) = delete;
    SpawnSettings& operator=(const SpawnSettings&) = delete;

    posix_spawn_file_actions_t actions;
    posix_spawnattr_t attributes;
};

// Zero, or the reason why there is no child.
int spawn(const std::filesystem::path& program, const std::vector<std::string>& arguments,
          const std::filesystem::path& folder, int input, int output, int* process) {
    if (program.empty()) return ENOENT;
    SpawnSettings settings;
    if (input >= 0) posix_spawn_file_actions_adddup2(&settings.actions, input, STDIN_FILENO);
    if (output >= 0) posix_spawn_file_actions_adddup2(&settings.actions, output, STDOUT_FILENO);
    posix_spawn_file_actions_addclosefrom_np(&settings.actions, STDERR_FILENO + 1);
    if (!folder.empty()) posix_spawn_file_actions_addchdir_np(&settings.actions, folder.c_str());

    // The child changes its folder before it looks for the program.
    const std::string path = std::filesystem::absolute(program);
    std::vector<char*> texts = {const_cast<char*>(path.c_str())};
    for (const std::string& argument : arguments) texts.push_back(const_cast<char*>(argument.c_str()));
    texts.push_back(nullptr);
    return posix_spawn(process, path.c_str(), &settings.actions, &settings.attributes, texts.data(), environ);
}

}  // namespace

ChildProcess::ChildProcess(const std::filesystem::path& program, const std::vector<std::string>& arguments,
                           const std::filesystem::path& folder, bool withPipes) {
    // The input is a socket, because a write to one that nobody reads can fail without a signal.
    int input[2] = {-1, -1};
    int output[2] = {-1, -1};
    const bool connected =
        !withPipes || (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, input) == 0 && pipe2(output, O_CLOEXEC) == 0);
    input_ = input[0];
    output_ = output[0];
    const bool started = connected && spawn(program, arguments, folder, input[1], output[1], &process_) == 0;
    // With the child's ends open here, this process would wait for itself when the child is gone.
    closeDescriptor(input[1]);
    closeDescriptor(output[1]);
    if (!started) {
        closePipes();
        throw std::runtime_error(connected ? "can't start process" : "can't create pipes");
    }
    ended_ = pidfd_open(process_, 0);
}

ChildProcess::~ChildProcess() {
    closePipes();
    closeDescriptor(ended_);
    if (exitCode_ || waitpid(process_, nullptr, WNOHANG) != 0) return;
    try {
        std::thread(collect, process_).detach();
    } catch (const std::system_error&) {
        // Without a thread to spare the child stays in the system's table until this process ends.
    }
}

void ChildProcess::limitTime(std::chrono::milliseconds limit) {
    deadline_ = std::chrono::steady_clock::now() + limit;
}

// False when there is nothing more to wait for: the time is up, and the child is ended.
bool ChildProcess::waitForEvent(std::span<pollfd> events) {
    const auto timeLeft = [this] {
        if (!deadline_) return -1;
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(*deadline_ - std::chrono::steady_clock::now());
        return static_cast<int>(std::clamp<int64_t>(left.count(), 0, INT_MAX));
    };
    const int found = retryInterrupted([&] { return poll(events.data(), events.size(), timeLeft()); });
    if (found == 0) pidfd_send_signal(ended_, SIGKILL, nullptr, 0);
    return found > 0;
}

// The pipes alone do not tell that the child is gone: a program that it left behind may hold them open. So both
// directions also watch the child itself.

size_t ChildProcess::write(const void* data, size_t size) {
    const char* bytes = static_cast<const char*>(data);
    size_t taken = 0;
    while (taken < size) {
        pollfd events[] = {{input_, POLLOUT, 0}, {ended_, POLLIN, 0}};
        if (input_ < 0 || !waitForEvent(events) || events[1].revents) break;
        const ssize_t sent = send(input_, bytes + taken, size - taken, MSG_NOSIGNAL | MSG_DONTWAIT);
        if (sent < 0 && errno != EAGAIN && errno != EINTR) break;
        if (sent > 0) taken += static_cast<size_t>(sent);
    }
    return taken;
}

size_t ChildProcess::read(void* data, size_t size) {
    // The child first, the pipe after it: so what was written shortly before the end is not overlooked.
    pollfd events[] = {{ended_, POLLIN, 0}, {output_, POLLIN, 0}};
    if (output_ < 0 || !waitForEvent(events) || !events[1].revents) return 0;
    const ssize_t delivered = retryInterrupted([&] { return ::read(output_, data, size); });
    return delivered > 0 ? static_cast<size_t>(delivered) : 0;
}

void ChildProcess::closeInput() {
    closeDescriptor(input_);
}

void ChildProcess::closePipes() {
    closeDescriptor(input_);
    closeDescriptor(output_);
}

int ChildProcess::wait() {
    closePipes();
    pollfd end[] = {{ended_, POLLIN, 0}};
    if (deadline_ && !exitCode_) waitForEvent(end);
    if (!exitCode_) exitCode_ = collect(process_);
    return *exitCode_;
}

}  // namespace platform

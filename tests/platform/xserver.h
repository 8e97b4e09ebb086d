/*
 * Runs an Xvfb server for a test and points DISPLAY to it. The shell prints its process number and
 * then becomes the server through exec, which keeps that number. The server writes its display
 * number to the same stream, so the constructor reads the two lines in this order.
 */
#pragma once

#include <system.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <string>

// A display of a test's own, which `DISPLAY` names for as long as it lives.
class XServer {
public:
    static bool isInstalled() { return std::filesystem::exists("/usr/bin/Xvfb"); }

    explicit XServer(const std::string& options = {})
        : process_("/bin/sh", {"-c", "echo $$; exec /usr/bin/Xvfb -noreset -displayfd 1 " + options}, {}, true) {
        id = std::stoi(readLine());
        name = ":" + readLine();
        if (const char* display = std::getenv("DISPLAY")) before_ = display;
        setenv("DISPLAY", name.c_str(), 1);
    }
    ~XServer() {
        end();
        before_ ? setenv("DISPLAY", before_->c_str(), 1) : unsetenv("DISPLAY");
    }
    XServer(const XServer&) = delete;
    XServer& operator=(const XServer&) = delete;

    void end() {
        kill(id, SIGKILL);
        process_.wait();
    }

    int id;  // of its process
    std::string name;

private:
    std::string readLine() {
        std::string line;
        // Byte by byte, so that nothing of the following line is taken; the end of the stream also
        // ends a line.
        for (char next; process_.read(&next, 1) == 1 && next != '\n';) line += next;
        return line;
    }

    platform::ChildProcess process_;
    std::optional<std::string> before_;
};

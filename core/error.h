// Inside the library, work that cannot go on throws an Error. `guarded` stands around what exported functions
// do: it logs the sentence and gives the host the status.
#pragma once
#include <cfenv>
#include <stdexcept>
#include <type_traits>

#include "include/ko_qv.h"
#include "zel/core/status.h"

class Error : public std::runtime_error {
  public:
    Error(ko_qv_err status, const char* sentence, int line = __builtin_LINE())
        : std::runtime_error(sentence), status_(status), line_(line) {}
    ko_qv_err status() const { return status_; }
    int line() const { return line_; }   // in the source that threw it

  private:
    ko_qv_err status_;
    int line_;
};

// For arguments: the call is refused with status 32.
inline void require(bool condition, const char* sentence, int line = __builtin_LINE()) {
    if (!condition) throw Error(KO_QV_ERR_ARGUMENT, sentence, line);
}

// For operations on pixels: warnings pass.
inline void check(ZelStatus status, int line = __builtin_LINE()) {
    if (status < 0) throw Error(KO_QV_ERR_GENERAL, zelGetStatusString(status), line);
}

// Logs the exception being handled and returns its status.
ko_qv_err report_exception(const char* tag, const char* function);

// A host's thread may round another way, or get a signal for a division by 0, which is nothing unusual here.
// It has its own settings back in the end.
class UsualArithmetic {
  public:
    UsualArithmetic() { std::fegetenv(&before_), std::fesetenv(FE_DFL_ENV); }
    ~UsualArithmetic() { std::fesetenv(&before_); }
    UsualArithmetic(const UsualArithmetic&) = delete;

  private:
    std::fenv_t before_;
};

// The body returns nothing, or a status of its own. Calls in lambdas pass the name of the function around
// them.
template <class Body>
ko_qv_err guarded(const char* tag, const Body& body, const char* function = __builtin_FUNCTION()) {
    const UsualArithmetic here;
    try {
        if constexpr (std::is_void_v<decltype(body())>) {
            body();
            return KO_QV_ERR_NONE;
        } else {
            return body();
        }
    } catch (...) {
        return report_exception(tag, function);
    }
}

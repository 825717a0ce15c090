#include "hub/data_folder_lock.h"

namespace zelvik {

using namespace std::chrono_literals;

bool DataFolderLock::acquire(Path const& folder, Tasks& tasks, Log& log)
{
    auto const file = folder / "daemon.lock";
    auto const waitForLock = [this, file](Context const& context, Duration interval) -> Result<> {
        for (;; TRY(context.sleep(interval))) {
            if (auto lock = FileLock::tryAcquire(file)) {
                lock_ = *std::move(lock);
                return {};
            } else if (!lock.error().is(Cause::AlreadyExists)) {
                return fail(lock.error());
            }
        }
    };
    auto const locked = waitForLock(Context::background().withTimeout(2s), 50ms);
    if (locked)
        return true;
    auto const& error = locked.error();
    log("warning: this daemon neither recovers nor cleans up what earlier ones have left, because {}",
        error.is(Cause::DeadlineExceeded) ? fmt::format("another one uses {}", folder.native()) : error.text());
    tasks.start("data folder lock", [=](Context const& context) { (void)waitForLock(context, 5s); });
    return false;
}

} // namespace zelvik

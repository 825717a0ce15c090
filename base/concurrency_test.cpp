/*
 * Tests what threads use to wait for each other: contexts, the bounded queue, named tasks and the
 * value that is created on first use. Waits are ended by cancellation, by a deadline or by
 * closing, and the tests check which Cause comes back. The threads are std::jthread, whose
 * destructor joins, so the end of a scope is also the point where its threads have finished.
 */
#include "base/lazy.h"
#include "base/log.h"
#include "base/queue.h"
#include "base/tasks.h"

#include <atomic>
#include <gtest/gtest.h>
#include <thread>

namespace zelvik {
namespace {

using namespace std::chrono_literals;

TEST(Context, EndsWithItsParentAndReportsTheCause)
{
    Cancellation outer(Context::background());
    Cancellation inner(outer.context());
    // The hour is far away, so only the cancellation two levels up can end this context during the
    // test.
    Context const limited = inner.context().withTimeout(1h);
    EXPECT_TRUE(limited.check());

    outer.cancel();
    EXPECT_TRUE(limited.check().error().is(Cause::Cancelled));
    EXPECT_TRUE(Cancellation(outer.context()).context().cancelled()) << "the child of a cancelled context is cancelled";

    Context const late = Context::background().withTimeout(0s);
    EXPECT_TRUE(late.withTimeout(1h).check().error().is(Cause::DeadlineExceeded))
        << "a child can't outlive its parent's deadline";
}

TEST(Context, CancellationInterruptsSleep)
{
    Cancellation cancellation(Context::background());
    // The cancellation may come before or during the sleep, and both must return Cancelled. The
    // thread is declared last, so it is joined before the cancellation it uses is destroyed.
    std::jthread sleeper([&] { EXPECT_TRUE(cancellation.context().sleep(1h).error().is(Cause::Cancelled)); });
    cancellation.cancel();
}

TEST(Queue, DeliversRemainingValuesAfterClose)
{
    Queue<int> queue(2);
    auto const context = Context::background();
    EXPECT_TRUE(queue.push(context, 1));
    EXPECT_TRUE(queue.tryPush(2));
    EXPECT_FALSE(queue.tryPush(3)) << "full";
    queue.close();
    EXPECT_FALSE(queue.push(context, 4)) << "closed";
    // Closing refuses new values but keeps the stored ones. Only once both are taken does pop
    // report Closed.
    EXPECT_EQ(*queue.pop(context), 1);
    EXPECT_EQ(*queue.pop(context), 2);
    EXPECT_TRUE(queue.pop(context).error().is(Cause::Closed));
}

TEST(Queue, WakesBlockedReadersAndWriters)
{
    Queue<int> queue(1);
    Cancellation cancellation(Context::background());
    {
        std::jthread reader([&] { EXPECT_TRUE(queue.pop(cancellation.context()).error().is(Cause::Cancelled)); });
        cancellation.cancel();
    }
    EXPECT_TRUE(queue.pop(Context::background().withTimeout(1ms)).error().is(Cause::DeadlineExceeded));
    ASSERT_TRUE(queue.tryPush(1));
    // The queue is full and the background context never ends, so only close() can release this
    // writer.
    std::jthread writer([&] { EXPECT_FALSE(queue.push(Context::background(), 2)); });
    queue.close();
}

TEST(Queue, WaitsForEitherOfTwo)
{
    auto const context = Context::background().withTimeout(30s);
    Queue<int> numbers(1);
    Queue<char> letters(1);
    std::jthread const writer([&] {
        // The multiples of 3 from 0 to 999 are 334 letters. The other 666 values and the final 0
        // make 667 numbers.
        for (int i = 0; i < 1000; ++i)
            i % 3 == 0 ? letters.push(context, 'a') : numbers.push(context, i);
        letters.close(); // doesn't end the wait
        numbers.push(context, 0);
        numbers.close();
    });
    std::size_t counts[2] = {};
    auto value = numbers.popEither(context, letters);
    for (; value; value = numbers.popEither(context, letters))
        ++counts[value->index()];
    EXPECT_TRUE(value.error().is(Cause::Closed));
    EXPECT_EQ(counts[0], 667u);
    EXPECT_EQ(counts[1], 334u);

    Queue<int> idle(1);
    // The letters are closed and drained, but the idle queue is still open, so the wait lasts
    // until the deadline.
    EXPECT_TRUE(idle.popEither(context.withTimeout(1ms), letters).error().is(Cause::DeadlineExceeded));
}

TEST(Tasks, JoinNamesTheTasksThatStillRun)
{
    Cancellation cancellation(Context::background());
    std::atomic<bool> release = false;
    Tasks tasks(cancellation.context(), silentLog());
    EXPECT_TRUE(tasks.start("cancellable", [](Context const& context) { (void)context.sleep(1h); }));
    EXPECT_TRUE(tasks.start("throwing", [](Context const&) { throw std::runtime_error("x"); }));
    // This task ignores its context, so the cancellation ends the other two and leaves this one
    // running.
    EXPECT_TRUE(tasks.start("blocked", [&](Context const&) { release.wait(false); }));
    cancellation.cancel();
    auto running = tasks.join(50ms);
    while (running.size() > 1) // the others need a moment to end
        running = tasks.join(50ms);
    EXPECT_EQ(running, std::vector<std::string> { "blocked" });
    EXPECT_FALSE(tasks.start("late", [](Context const&) { FAIL(); }));
    // The value is stored before the notification, because a woken wait() reads it again and goes
    // back to sleep if it is still false.
    release = true;
    release.notify_all();
    EXPECT_TRUE(tasks.join(60s).empty());
}

TEST(Tasks, OneIsCancelledAndJoinedWhileTheOthersRun)
{
    Cancellation owner(Context::background());
    Tasks tasks(owner.context(), silentLog());
    auto const sleep = [](Context const& context) { (void)context.sleep(1h); };
    auto const first = tasks.start("first", sleep);
    auto const second = tasks.start("second", sleep);

    first.cancel();
    EXPECT_TRUE(first.join(Context::background().withTimeout(60s)));
    // The deadline belongs to the context of the join, not to the task. The second task is still
    // asleep, which shows that cancelling the first did not touch it.
    EXPECT_TRUE(second.join(Context::background().withTimeout(20ms)).error().is(Cause::DeadlineExceeded));
    owner.cancel();
    EXPECT_TRUE(second.join());
}

TEST(ErrorKind, SurvivesWrappingAndIsNotMatchedByText)
{
    static constexpr ErrorKind missing { "missing" };
    static constexpr ErrorKind sameText { "missing" };
    auto const error = within("load", Result<>(fail(missing))).error();
    EXPECT_EQ(error.text(), "load: missing");
    EXPECT_TRUE(error.is(missing));
    EXPECT_FALSE(error.is(sameText));
    EXPECT_FALSE(Error("missing").is(missing));
}

TEST(Lazy, IsCreatedOnceAndNeverAfterClose)
{
    std::atomic<int> made = 0;
    // A second creation would yield 2, so eight threads that all read 1 show that the function ran
    // once.
    Lazy<int> lazy([&] { return std::make_shared<int>(++made); });
    EXPECT_FALSE(lazy.peek());
    {
        std::vector<std::jthread> users;
        for (int i = 0; i < 8; ++i)
            users.emplace_back([&] { EXPECT_EQ(*lazy.get(), 1); });
    }
    EXPECT_EQ(*lazy.close(), 1);
    EXPECT_FALSE(lazy.get());

    Lazy<int> unused([&] { return std::make_shared<int>(++made); });
    EXPECT_FALSE(unused.close());
    EXPECT_FALSE(unused.get());
    EXPECT_EQ(made, 1);
}

} // namespace
} // namespace zelvik

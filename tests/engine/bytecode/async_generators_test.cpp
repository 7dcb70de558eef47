#include <gtest/gtest.h>

#include "engine/execution/job.h"
#include "engine/execution/realm.h"
#include "engine/execution/script.h"
#include "tests/engine/plain_host.h"

using namespace quor;

TEST(AsyncGenerators, EndOnceWhereMemoryRunsOutForTheirAnswer) {
    PlainHost host;
    Agent agent(host);
    agent.run_in_realm(create_realm(agent), [&](Gc gc) {
        const std::string script = "(async function* () { await 0 })().next().then(() => {})";
        ASSERT_FALSE(evaluate_script(agent, script, "", gc).threw());
        ASSERT_EQ(host.jobs.size(), 1);
        const Job job = host.jobs[0];
        host.lacks_memory = true;
        EXPECT_FALSE(run_job(agent, job, gc).threw());
    });
}

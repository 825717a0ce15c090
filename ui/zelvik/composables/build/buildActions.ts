// Starting and resuming builds. Stopping, promoting and discarding them is the same as for other runs.

import { admitRunSession } from '../code/runActions'
import { refreshRuns } from '../code/runs'
import { requestBridge } from '../useBridge'
import { toBuildRequest, toResumeRequest, type DraftPlan, type Limits, type Plan } from '../../utils/build/planForm'
import type { ResolvedChoice } from '../../utils/code/runForm'
import type { CodeRun } from '../../utils/code/runs'

/** Returns the bridge's id of the new run, which is in the list by then. */
export async function startBuild(plan: Plan, draft: DraftPlan, choice: ResolvedChoice, limits: Limits) {
  const session = await admitRunSession(choice, choice.tool.providerId)
  const body = toBuildRequest(plan, draft, choice, limits, session)
  const { id } = await requestBridge<{ id: string }>('/code-agent/build', { method: 'POST', body })
  await refreshRuns()
  return id
}

/** Goes on in the build's folder, on its branch. */
export async function resumeBuild(run: CodeRun, note: string, limits: Limits) {
  await requestBridge('/code-agent/resume', { method: 'POST', body: toResumeRequest(run, note, limits) })
  await refreshRuns()
}

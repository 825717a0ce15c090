// The runs of coding tools. Watched as long as the main window is open, so that the user learns on any page of a run
// that waits for an answer.

import { computed, effectScope, reactive, watch } from 'vue'
import { dropKeptRuns, keepRun, loadKeptRuns } from './keptRuns'
import { outputOf } from './runOutput'
import { heldRequests, readOutput, updateStreams } from './runStreams'
import { notifyUser } from '../notifyUser'
import { requestBridge, sleep } from '../useBridge'
import {
  isBuild,
  isForgottenByBridge,
  isRunning,
  keyOf,
  mergeRuns,
  titleOfRun,
  type CodeRun,
} from '../../utils/code/runs'
import { describeError, type UserError } from '../../utils/errors'
import { Pauses } from '../../utils/pauses'

const POLL_MS = 2_000
const IDLE_POLL_MS = 15_000
const MIN_POLL_MS = 100
const OUTPUT_RETENTION_MS = 60_000 // of the bridge
const MAX_KEPT = 200

export const codeRuns = reactive({
  /** Newest first. */
  all: [] as CodeRun[],
  loaded: false,
  error: undefined as UserError | undefined,
  /** The key of the run on the screen. */
  shown: '',
  /** When the list was updated. */
  now: Date.now(),
})

export const waits = (run: CodeRun) => isRunning(run) && Boolean(heldRequests.get(keyOf(run))?.length)
export const waitingRuns = computed(() => codeRuns.all.filter(waits))

/** The keys of the runs that the bridge knows. */
let listed = new Set<string>()
/** Oldest first. */
let kept: CodeRun[] = []
let watching = false
const pauses = new Pauses()

/** Keeps the list up to date from now on. Later calls do nothing. */
export async function watchRuns() {
  if (watching || !window.zelvik) return
  watching = true
  kept = await loadKeptRuns().catch(() => [])
  effectScope(true).run(() => {
    watch(heldRequests, () => {
      notifyOfRequests()
      pauses.wake()
    })
    watch([() => codeRuns.shown, () => codeRuns.all.some(isRunning)], () => pauses.wake())
  })
  for (;;) {
    await refreshRuns()
    const running = codeRuns.all.filter(isRunning)
    if (!running.every(waits)) pauses.changed()
    await pauses.next(running.length ? POLL_MS : IDLE_POLL_MS)
    await sleep(MIN_POLL_MS)
  }
}

let lastRequest = 0
let newestList = 0

export async function refreshRuns() {
  const request = ++lastRequest
  try {
    const { runs } = await requestBridge<{ runs: CodeRun[] }>('/code-agent/runs')
    if (request < newestList) return
    newestList = request
    listed = new Set(runs.map(keyOf))
    codeRuns.all = mergeRuns(runs, kept)
    codeRuns.error = undefined
    updateStreams(runs.filter(isRunning), codeRuns.shown, () => pauses.wake())
    keepRuns(runs).catch(() => {}) // then only this window has them
  } catch (reason) {
    codeRuns.error = describeError(reason)
  }
  Object.assign(codeRuns, { loaded: true, now: Date.now() })
}

/** The bridge may have forgotten the run and given its id to another one. */
export const isKnownToBridge = (run: CodeRun) => listed.has(keyOf(run))

/** Forgets what the page has kept of a run. */
export async function forgetRun(run: CodeRun) {
  kept = kept.filter((each) => keyOf(each) !== keyOf(run))
  await dropKeptRuns([keyOf(run)])
  await refreshRuns()
}

async function keepRuns(runs: CodeRun[]) {
  const known = new Map(kept.map((run) => [keyOf(run), run]))
  const news = runs.filter((run) => {
    const before = known.get(keyOf(run))
    if (before) return before.finishedAt !== run.finishedAt // a build can be resumed
    return isRunning(run) || Date.now() - Date.parse(run.finishedAt!) < OUTPUT_RETENTION_MS
  })
  const newKeys = new Set(news.map(keyOf))
  const candidates = [...kept.filter((run) => !newKeys.has(keyOf(run))), ...news]
  // An edit run that the bridge no longer has was discarded, or has expired.
  kept = candidates.filter((run) => isKnownToBridge(run) || isForgottenByBridge(run)).slice(-MAX_KEPT)
  const dropped = candidates.filter((run) => !kept.includes(run))

  for (const run of news) {
    if (!isRunning(run) && (!run.runtimeSessionId || isBuild(run))) await readOutput(run)
    await keepRun(run, outputOf(run).text)
  }
  if (dropped.length) await dropKeptRuns(dropped.map(keyOf))
}

const notified = new Set<string>()

function notifyOfRequests() {
  for (const run of waitingRuns.value) {
    const news = heldRequests.get(keyOf(run))!.filter(({ reqId }) => !notified.has(reqId))
    news.forEach(({ reqId }) => notified.add(reqId))
    if (news.length) void notifyUser('A coding run waits for you', titleOfRun(run))
  }
}

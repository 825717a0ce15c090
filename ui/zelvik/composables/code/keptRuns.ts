// What the pages keep of runs in the engine's database. The bridge drops a run's output 60 seconds after its end, and
// forgets a run that had no folder of its own when it stops.

import { createStore, delMany, get, getMany, keys, set, setMany } from 'idb-keyval'
import type { BuildFrame } from '../../utils/build/iterations'
import type { AnsweredRequest } from '../../utils/code/output'
import { keyOf, type CodeRun } from '../../utils/code/runs'

const database = () => createStore('code-runs', 'runs')
const recordKey = (key: string) => `run:${key}`
const outputKey = (key: string) => `output:${key}`
const framesKey = (key: string) => `frames:${key}`
const answersKey = (key: string) => `answers:${key}`

export async function loadKeptRuns(): Promise<CodeRun[]> {
  const names = (await keys<string>(database())).filter((name) => name.startsWith('run:'))
  const runs = await getMany<CodeRun>(names, database())
  return runs.filter((run): run is CodeRun => run !== undefined)
}

export const keepRun = (run: CodeRun, output: string) =>
  setMany(
    [
      [recordKey(keyOf(run)), { ...run }],
      [outputKey(keyOf(run)), output],
    ],
    database(),
  )

export const keptOutputOf = (run: CodeRun) => get<string>(outputKey(keyOf(run)), database())

export const keepAnswers = (run: CodeRun, answered: AnsweredRequest[]) =>
  set(answersKey(keyOf(run)), answered, database())

export const keptAnswersOf = async (run: CodeRun) =>
  (await get<AnsweredRequest[]>(answersKey(keyOf(run)), database())) ?? []

export const keepFrames = (run: CodeRun, frames: BuildFrame[]) => set(framesKey(keyOf(run)), frames, database())

export const keptFramesOf = async (run: CodeRun) => (await get<BuildFrame[]>(framesKey(keyOf(run)), database())) ?? []

export const dropKeptRuns = (dropped: string[]) =>
  delMany(
    dropped.flatMap((key) => [recordKey(key), outputKey(key), framesKey(key), answersKey(key)]),
    database(),
  )

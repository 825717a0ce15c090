// What the pages keep of runs in the engine's database. The bridge drops a run's output 60 seconds after its end, and
// forgets a run that had no folder of its own when it stops.

import type { BuildFrame } from '../../utils/build/iterations'
import type { AnsweredRequest } from '../../utils/code/output'
import { keyOf, type CodeRun } from '../../utils/code/runs'
import { Database } from '../../utils/database'

const database = new Database<unknown>('code-runs', 'runs')
const recordKey = (key: string) => `run:${key}`
const outputKey = (key: string) => `output:${key}`
const framesKey = (key: string) => `frames:${key}`
const answersKey = (key: string) => `answers:${key}`

export const loadKeptRuns = () => database.all(recordKey('')) as Promise<CodeRun[]>

export const keepRun = (run: CodeRun, output: string) =>
  database.write({ [recordKey(keyOf(run))]: { ...run }, [outputKey(keyOf(run))]: output })

export const keptOutputOf = (run: CodeRun) => database.get(outputKey(keyOf(run))) as Promise<string | undefined>

export const keepAnswers = (run: CodeRun, answered: AnsweredRequest[]) =>
  database.write({ [answersKey(keyOf(run))]: answered })

export const keptAnswersOf = async (run: CodeRun) =>
  ((await database.get(answersKey(keyOf(run)))) ?? []) as AnsweredRequest[]

export const keepFrames = (run: CodeRun, frames: BuildFrame[]) => database.write({ [framesKey(keyOf(run))]: frames })

export const keptFramesOf = async (run: CodeRun) => ((await database.get(framesKey(keyOf(run)))) ?? []) as BuildFrame[]

export const dropKeptRuns = (dropped: string[]) =>
  database.remove(dropped.flatMap((key) => [recordKey(key), outputKey(key), framesKey(key), answersKey(key)]))

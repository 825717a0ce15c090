// Runs Claude Code for the bridge, which starts this program once and uses it for all its sessions. The bridge writes
// one request a line to standard input. Replies and the sessions' events go to standard output, one JSON object a line.
import { randomUUID } from 'node:crypto'
import { exitTimeout } from './claude_process.mjs'
import { describe } from './describe.mjs'
import { Failure } from './failure.mjs'
import { readJSONLines } from './json_lines.mjs'
import { Session } from './session.mjs'

const sessions = new Map() // by reference; a session stays here until its processes are gone
const opening = new Set() // requests that wait for the previous process of their session

const write = (object) => process.stdout.write(JSON.stringify(object) + '\n')

function activeSession({ nativeSessionRef }) {
  const session = sessions.get(nativeSessionRef)
  if (!session || session.finished) throw new Failure('not_active', 'The session is not active')
  return session
}

async function open(request, reference, resumes) {
  const { segmentId } = request
  for (let previous; (previous = sessions.get(reference));) {
    if (!previous.finished) throw new Failure('busy', 'The session is already active')
    opening.add(request)
    await previous.gone
    if (!opening.delete(request)) throw new Failure('stopped', 'The session was stopped')
  }

  const emit = (event) => write({ type: 'event', segmentId, nativeSessionRef: reference, event })
  const session = new Session(reference, request, resumes, emit)
  sessions.set(reference, session)
  session.gone.then(() => sessions.delete(reference))
  await session.start()
  return { nativeSessionRef: reference }
}

const operations = {
  describe: async () => ({ info: await describe() }),
  start: (request) => open(request, randomUUID(), false),
  resume: (request) => open(request, request.nativeSessionRef, true),
  steer: (request) => activeSession(request).say(request.message),
  interrupt: (request) => activeSession(request).interrupt(),
  'permission.resolve': (request) => activeSession(request).permissions.resolve(request),
  'question.resolve': (request) => activeSession(request).permissions.answer(request),

  // Any reference may be stopped. One that the bridge gave up on before it had a reference is named by its segment.
  stop: async ({ nativeSessionRef, segmentId }) => {
    for (const request of opening) if (request.segmentId === segmentId) opening.delete(request)
    const isMeant = (session) => session.reference === nativeSessionRef || session.segment === segmentId
    await Promise.all([...sessions.values()].filter(isMeant).map((session) => session.stop()))
  },
}

async function handle({ op, id, ...request }) {
  try {
    if (!Object.hasOwn(operations, op)) throw new Failure('unsupported', 'The operation is not supported')
    write({ type: 'response', id, ok: true, ...(await operations[op](request)) })
  } catch (error) {
    // The code of another error can be a number, such as the status of a program that failed.
    const code = error instanceof Failure ? error.code : 'internal'
    write({ type: 'response', id, ok: false, error: { code, message: error.message } })
  }
}

async function exit() {
  setTimeout(process.exit, exitTimeout)
  await Promise.all([...sessions.values()].map((session) => session.stop()))
  process.exit()
}

readJSONLines(process.stdin, handle)
process.stdin.on('close', exit) // the bridge has ended
process.stdout.on('error', exit)
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, exit)

import { beforeEach, expect, test, vi } from 'vitest'
import { answerOf } from '../../utils/chat/turns'
import { MAX_DOCUMENT_LENGTH, newQuestion } from '../../utils/documents/questions'
import type { FakeEngine } from '../../utils/testing/fakeDatabase'

interface Message {
  Role: string
  Content: string
}

// The next streams, by path, and what was posted. A stream without an end stays open.
let streams: Record<string, string[][]>
let posted: { ConversationID: string; Cli: string; Messages: Message[] }[]
let openStream: ReadableStreamDefaultController | undefined
let body: string
let items: Map<string, string>

const bytes = (frames: string[]) => new TextEncoder().encode(frames.map((frame) => `${frame}\n\n`).join(''))
const text = (content: string) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}`
const done = 'data: [DONE]'

const engine = vi.hoisted(() => ({ texts: new Map<string, string>(), broken: '' as FakeEngine['broken'] }))
vi.mock('../../utils/database', async () => (await import('../../utils/testing/fakeDatabase')).fakeDatabase(engine))
vi.mock('../useDocuments', () => ({
  readDocumentForModel: async (id: number) => ({ id, title: 'Tea', body }),
  appendToDocument: async (_: number, content: string) => void (body += content),
}))
vi.mock('../useBridge', () => ({
  async fetchBridge(path: string, options: { body: (typeof posted)[0] }) {
    if (options) posted.push(options.body)
    const frames = streams[path.split('?')[0]!]!.shift()!
    return new Response(
      new ReadableStream({
        start(controller) {
          controller.enqueue(bytes(frames))
          if (frames.at(-1) === done) controller.close()
          else openStream = controller
        },
      }),
    )
  },
}))

/** The chat as a newly loaded page sees it. */
async function load(doc = 5) {
  vi.resetModules()
  const chat = (await import('./documentChat')).documentChat('3:7', doc)
  await chat.load().catch(() => {})
  return chat
}
type Chat = Awaited<ReturnType<typeof load>>

const idle = (chat: Chat) => vi.waitFor(() => expect(chat.state.running).toBe(false), 10_000)
const outline = (chat: Chat) =>
  chat.state.questions.map((question) => `${question.input}: ${answerOf(question)} (${question.state})`)

beforeEach(() => {
  vi.stubGlobal('window', new EventTarget())
  Object.assign(engine, { texts: new Map(), broken: '' })
  items = new Map()
  vi.stubGlobal('localStorage', {
    get length() {
      return items.size
    },
    key: (index: number) => [...items.keys()][index],
    getItem: (key: string) => items.get(key) ?? null,
    removeItem: (key: string) => void items.delete(key),
  })
  streams = { '/code-agent/chat': [], '/code-agent/attach': [] }
  posted = []
  body = 'Green tea'
})

test('each question is sent with the document and the conversation so far', async () => {
  const chat = await load()
  streams['/code-agent/chat'] = [
    ['event: status\ndata: {"message":"Starting Codex..."}', text('At 80 '), text('degrees'), done],
    [`event: error\ndata: {"error":"No","code":"cli_auth","hint":"","detail":"401"}`, done],
    [text('Three minutes'), done],
  ]
  for (const question of ['How hot?', 'Sure?', 'How long?']) {
    await chat.ask(question, 'codex')
    await idle(chat)
    body = 'x'.repeat(MAX_DOCUMENT_LENGTH + 5)
  }
  expect(outline(chat)).toEqual([
    'How hot?: At 80 degrees (completed)',
    'Sure?:  (failed)',
    'How long?: Three minutes (completed)',
  ])
  expect(chat.state.questions[1]!.failure).toEqual({
    text: 'You are signed out of Codex.',
    advice: 'Sign in to it on the Assistants page, then try again.',
    detail: '401',
  })
  const [first, , last] = posted
  expect(first!.ConversationID).toMatch(/^document-5-/)
  expect(first!.Messages[0]!.Content).toContain('[Tea](/documents/5)')
  expect(first!.Messages[0]!.Content).toMatch(/Green tea$/)
  expect(last!.Messages[0]!.Content).toContain('The rest is left out.')
  expect(last!.Messages.slice(1).map(({ Role, Content }) => `${Role} ${Content}`)).toEqual([
    'user How hot?',
    'assistant At 80 degrees',
    'user How long?',
  ])
})

test('an answer is found again after a reload, whole and with its proposals and files', async () => {
  const before = await load()
  const proposal = { op: 'insert', explanation: 'Why', contentMarkdown: '# New' }
  const artifact = { Kind: 'word', Name: 'Tea.docx', ContentType: 'application/x', Spec: { sections: [{}] } }
  streams['/code-agent/chat'] = [
    [
      text('One '),
      `event: generated_artifact\ndata: ${JSON.stringify({ generatedArtifact: true, artifact })}`,
      `event: edit_proposal\ndata: ${JSON.stringify({ ...proposal, contentJson: '{}' })}`,
    ],
  ]
  await before.ask('Which?', 'claude')
  await vi.waitFor(() => expect(before.state.questions[0]!.proposals).toHaveLength(1), 10_000)
  window.dispatchEvent(new Event('beforeunload'))
  openStream!.error(new Error('network error'))
  await idle(before)

  streams['/code-agent/attach'] = [
    [text('One '), text('three'), done],
    [text('One two three'), done],
  ]
  const after = await load()
  await idle(after)
  expect(outline(after)).toEqual(['Which?: One two three (completed)'])
  expect(after.state.questions[0]!.proposals).toEqual([proposal])
  expect(after.state.questions[0]!.parts.slice(1)).toEqual([
    { type: 'file', text: 'Tea.docx', contentType: 'application/x', record: artifact },
  ])
  await after.add(after.state.questions[0]!.proposals[0]!)
  expect(body).toBe('Green tea# New')
  const later = await load()
  expect(outline(later)).toEqual(outline(after))
  expect(later.state.questions[0]!.proposals).toEqual([{ ...proposal, added: true }])

  after.startOver()
  expect((await load()).state.questions).toEqual([])
})

test('an answer may be only a file', async () => {
  const chat = await load()
  const artifact = { Name: 'Tea.docx', ContentType: 'application/x' }
  streams['/code-agent/chat'] = [[`event: generated_artifact\ndata: ${JSON.stringify({ artifact })}`, done]]
  await chat.ask('As a file?', 'codex')
  await idle(chat)
  expect(chat.state.questions[0]).toMatchObject({ state: 'completed', parts: [{ text: 'Tea.docx' }] })
})

test('an answer that the bridge no longer has is reported as cut off', async () => {
  const before = await load()
  streams['/code-agent/chat'] = [[text('One ')]]
  await before.ask('Which?', 'claude')
  streams['/code-agent/attach'] = [[done], [done]]
  const after = await load()
  await idle(after)
  expect(outline(after)).toEqual(['Which?:  (lost)'])
})

test('one answer is written at a time, and the next question replaces it', async () => {
  const chat = await load()
  streams['/code-agent/chat'] = [[text('One ')]]
  await chat.ask('Which?', 'claude')
  const { documentChat } = await import('./documentChat')
  await expect(documentChat('account:7', 6).ask('And here?', 'claude')).rejects.toThrow('another document')
  await vi.waitFor(() => expect(answerOf(chat.state.questions[0]!)).toBe('One'), 10_000)
  streams['/code-agent/chat'] = [[text('Two'), done]]
  await chat.ask('And which?', 'claude')
  await idle(chat)
  expect(outline(chat)).toEqual(['Which?: One (stopped)', 'And which?: Two (completed)'])
})

test('the chats in localStorage are taken over, and stay there until they are stored', async () => {
  const question = { ...newQuestion('How hot?', 'codex'), state: 'completed' }
  items.set(
    'document-chats:https://wiki.example/api:3',
    JSON.stringify([{ doc: 5, id: 'document-5-a', questions: [question] }]),
  )
  engine.broken = 'write'
  const full = await load()
  expect(full.state.error?.text).toBe('The disk is full.')
  await expect(full.ask('And?', 'codex')).rejects.toThrow('no space left')
  expect(items.size).toBe(1)

  engine.broken = ''
  expect(outline(await load())).toEqual(['How hot?:  (completed)'])
  expect(items.size).toBe(0)
  expect(outline(await load())).toEqual(['How hot?:  (completed)'])
})

test('a chat that was stored under an address of the service is found, and goes on in its place', async () => {
  const question = { ...newQuestion('How hot?', 'codex'), state: 'completed' }
  const key = 'https://wiki.example/api/:3:7 5'
  engine.texts.set(key, JSON.stringify({ doc: 5, id: 'document-5-a', questions: [question] }))
  engine.texts.set('https://wiki.example/api:3:77 5', '{}')
  const chat = await load()
  expect(outline(chat)).toEqual(['How hot?:  (completed)'])
  chat.startOver()
  expect([...engine.texts.keys()]).toEqual(['https://wiki.example/api:3:77 5'])
})

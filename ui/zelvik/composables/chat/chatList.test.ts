import { beforeEach, expect, test, vi } from 'vitest'
import { ChatList } from './chatList'
import { newConversation, type Conversation, type Session } from '../../utils/chat/conversations'
import type { FakeEngine } from '../../utils/testing/fakeDatabase'

const engine = vi.hoisted(() => ({ texts: new Map<string, string>(), broken: '' as FakeEngine['broken'] }))
let items: Map<string, string>

vi.mock('./sessionRoutes', () => ({ hasEvents: async (id: string) => id === 'mine' }))
vi.mock('../../utils/database', async () => (await import('../../utils/testing/fakeDatabase')).fakeDatabase(engine))

beforeEach(() => {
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
})

async function open(account: string, legacy = true) {
  const list = new ChatList(account, legacy)
  await vi.waitUntil(() => list.state.loaded || list.state.error, 10_000)
  await new Promise((resolve) => setTimeout(resolve))
  return list
}

const titles = (list: ChatList) => list.newestFirst.map(({ title }) => title)

async function add(list: ChatList, title: string, updatedAt = '') {
  const chat = list.create()
  Object.assign(chat.conversation, { title, updatedAt })
  await list.save(chat)
  return chat
}

/** As earlier versions have stored it. */
function keepInLocalStorage(account: string, id: string, more: Partial<Conversation> = {}) {
  items.set(`chat:${account}:${id}`, JSON.stringify({ ...newConversation(), id, title: id, ...more }))
}

test('a new chat begins with the preferred provider, or else with what was used last', async () => {
  const list = await open('cloud:1:7')
  const last = await add(list, 'Hello')
  last.conversation.choice = { providerId: 'codex', modelId: 'large' }
  await list.save(last)
  expect(list.create({ provider: '', model: '' }).conversation.choice).toMatchObject(last.conversation.choice)
  expect(list.create({ provider: 'claude', model: '' }).conversation.choice.providerId).toBe('claude')
})

test('each account finds its own conversations again, as a whole and the newest first', async () => {
  const list = await open('cloud:1:7')
  const chat = await add(list, 'Old', '2026-01-01')
  chat.conversation.notes.a = { model: 'large', sources: [] }
  await list.save(chat)
  await add(list, 'New', '2026-01-02')
  await add(await open('cloud:1:77'), 'Of somebody else')

  const later = await open('cloud:1:7')
  expect(titles(later)).toEqual(['New', 'Old'])
  expect((await later.find(chat.conversation.id))!.conversation).toEqual(chat.conversation)
})

test('a removed conversation is not saved again by its answer, and stays if it could not be removed', async () => {
  const list = await open('cloud:1:7')
  const chat = await add(list, 'Hello')
  engine.broken = 'write'
  await expect(list.remove(chat)).rejects.toThrow('no space left')
  engine.broken = ''
  expect(titles(list)).toEqual(['Hello'])
  await list.remove(chat)
  await list.save(chat)
  expect(titles(list)).toEqual([])
  expect(titles(await open('cloud:1:7'))).toEqual([])
})

test('a list that could not be read is not an empty one, and can be read later', async () => {
  await add(await open('cloud:1:7'), 'Hello')
  engine.broken = 'read'
  const list = await open('cloud:1:7')
  expect(list.state).toMatchObject({ loaded: false, error: { text: 'Internal error.' } })
  engine.broken = ''
  await list.load()
  expect(list.state).toEqual({ loaded: true, error: undefined })
  expect(titles(list)).toEqual(['Hello'])
})

test('what is in localStorage is taken over, and stays there until it is stored', async () => {
  keepInLocalStorage('cloud:1:7', 'a', { updatedAt: '2026-01-01' })
  keepInLocalStorage('cloud:1:7', 'b')
  items.set('chat:cloud:1:7:unreadable', '{"id":"x"}')
  const before = new Map(items)

  engine.broken = 'write'
  const full = await open('cloud:1:7')
  expect(titles(full)).toEqual(['a', 'b'])
  expect((await full.find('a'))!.conversation.title).toBe('a')
  expect(items).toEqual(before)

  engine.broken = ''
  const list = await open('cloud:1:7')
  expect([...items.keys()]).toEqual(['chat:cloud:1:7:unreadable'])
  const { conversation } = (await list.find('a'))!
  Object.assign(conversation, { title: 'Newer', updatedAt: '2026-01-02' })
  await list.save((await list.find('a'))!)

  items = before // the engine crashed before the removal was on the disk
  expect(titles(await open('cloud:1:7'))).toEqual(['Newer', 'b'])
  expect(items.size).toBe(1)
})

test("a list that all users of the workspace had is divided: each gets only the user's own conversations", async () => {
  for (const id of ['mine', 'of somebody else']) keepInLocalStorage('cloud:1', id, { sessions: [{ id } as Session] })
  const list = await open('cloud:1:7', false)
  expect(titles(list)).toEqual(['mine'])
  const chat = (await list.find('mine'))!
  chat.conversation.title = 'Newer'
  await list.save(chat)
  keepInLocalStorage('cloud:1', 'mine', { sessions: [{ id: 'mine' } as Session] }) // as after a crash
  expect(titles(await open('cloud:1:7', false))).toEqual(['Newer'])
  expect(titles(await open('cloud:1:8', false))).toEqual([])
  expect([...items.keys()]).toEqual(['chat:cloud:1:of somebody else'])
})

test('a list is found whichever address the service had, and each conversation goes on in its place', async () => {
  const addresses = ['https://wiki.example/api', 'https://wiki.example/api/', 'http://127.0.0.1:9090']
  for (const address of addresses) await add(await open(`legacy:${address}:3:7`), `At ${address}`)
  await add(await open('legacy:https://wiki.example/api:7:3'), 'Of somebody else')
  keepInLocalStorage('legacy:https://wiki.example/old:3:7', 'Kept in localStorage')
  keepInLocalStorage('legacy:https://wiki.example/old:5:3', 'Of a user with the number of this workspace')

  const list = await open('legacy:3:7')
  const expected = [...addresses.map((address) => `At ${address}`), 'Kept in localStorage']
  expect(new Set(titles(list))).toEqual(new Set(expected))
  const chat = (await list.find(list.newestFirst.find(({ title }) => title === `At ${addresses[0]}`)!.id))!
  chat.conversation.title = 'Newer'
  await list.save(chat)
  expect(titles(await open(`legacy:${addresses[0]}:3:7`))).toEqual(['Newer'])
  await list.remove(chat)
  expect(titles(await open('legacy:3:7'))).toHaveLength(addresses.length)
})

import { beforeEach, expect, test, vi } from 'vitest'
import { ChatList } from './chatList'
import { ConversationStore, newConversation, type Session } from '../../utils/chat/conversations'

let items: Map<string, string>
vi.mock('./sessionRoutes', () => ({ hasEvents: async (id: string) => id === 'mine' }))

beforeEach(() => {
  items = new Map()
  vi.stubGlobal('localStorage', {
    get length() {
      return items.size
    },
    key: (index: number) => [...items.keys()][index],
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
    removeItem: (key: string) => void items.delete(key),
  })
})

test('a new chat begins with the preferred provider, or else with what was used last', () => {
  const list = new ChatList('cloud:1:7', true)
  const last = list.create()
  last.conversation.title = 'Hello'
  last.conversation.choice = { providerId: 'codex', modelId: 'large' }
  list.save(last)
  expect(list.create({ provider: '', model: '' }).conversation.choice).toMatchObject(last.conversation.choice)
  expect(list.create({ provider: 'claude', model: '' }).conversation.choice.providerId).toBe('claude')
})

test("a list that all users of the workspace had is divided: each gets only the user's own conversations", async () => {
  const shared = new ConversationStore(localStorage, 'cloud:1')
  for (const id of ['mine', 'of somebody else'])
    shared.save({ ...newConversation(), title: id, sessions: [{ id } as Session] })
  const titles = (list: ChatList) => list.newestFirst.map(({ conversation }) => conversation.title)

  const list = new ChatList('cloud:1:7', false)
  await vi.waitUntil(() => titles(list).length)
  expect(titles(list)).toEqual(['mine'])
  expect(titles(new ChatList('cloud:1:7', false))).toEqual(['mine'])
  expect(titles(new ChatList('cloud:1:8', false))).toEqual([])
  expect(shared.load().map(({ title }) => title)).toEqual(['of somebody else'])
})

import { expect, test } from 'vitest'
import { ConversationStore, newConversation } from './conversations'

function fakeStorage(items: Map<string, string>) {
  return {
    get length() {
      return items.size
    },
    key: (index: number) => [...items.keys()][index],
    getItem: (key: string) => items.get(key),
    setItem: (key: string, value: string) => void items.set(key, value),
  } as unknown as Storage
}

test("an account's conversations are loaded, without those that can't be read", () => {
  const broken = ['{', 'null', '{"id":"x"}'].map((text, index) => [`chat:cloud:1:${index}`, text] as const)
  const storage = fakeStorage(new Map(broken))
  const mine = newConversation({ modelId: 'a' })
  new ConversationStore(storage, 'cloud:1').save(mine)
  new ConversationStore(storage, 'cloud:12').save(newConversation())
  expect(new ConversationStore(storage, 'cloud:1').load()).toEqual([mine])
})

test('a full storage is reported with advice', () => {
  const storage = fakeStorage(new Map())
  storage.setItem = () => {
    throw new DOMException('', 'QuotaExceededError')
  }
  expect(() => new ConversationStore(storage, 'cloud:1').save(newConversation())).toThrow(/Remove some old ones/)
})

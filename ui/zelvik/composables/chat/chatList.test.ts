import { expect, test, vi } from 'vitest'
import { ChatList } from './chatList'

test('a new chat begins with the preferred provider, or else with what was used last', () => {
  vi.stubGlobal('localStorage', { length: 0, setItem() {} })
  const list = new ChatList('account', true)
  const last = list.create()
  last.conversation.title = 'Hello'
  last.conversation.choice = { providerId: 'codex', modelId: 'large' }
  list.save(last)
  expect(list.create({ provider: '', model: '' }).conversation.choice).toMatchObject(last.conversation.choice)
  expect(list.create({ provider: 'claude', model: '' }).conversation.choice.providerId).toBe('claude')
})

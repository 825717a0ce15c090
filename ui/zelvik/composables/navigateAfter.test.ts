import { expect, test, vi } from 'vitest'
import { navigateAfter } from './navigateAfter'

test('who has gone to another page in the meantime stays there', async () => {
  const currentRoute = { value: { fullPath: '/code-agent' } }
  const navigateTo = vi.fn()
  vi.stubGlobal('useRouter', () => ({ currentRoute }))
  vi.stubGlobal('navigateTo', navigateTo)
  await navigateAfter(async () => '/first')
  expect(navigateTo).toHaveBeenCalledWith('/first', undefined)
  await navigateAfter(async () => {
    currentRoute.value = { fullPath: '/chat' }
    return '/second'
  })
  expect(navigateTo).toHaveBeenCalledOnce()
})

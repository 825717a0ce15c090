import { expect, test } from 'vitest'
import { isUnencrypted, externalUrl, parseSignInLink, parseServiceUrl } from './urls'

test('only web, mail and telephone URLs are opened externally', () => {
  const urls = [
    'https://a.example',
    'mailto:kim@example.org',
    'file:///etc/passwd',
    'javascript:alert(1)',
    '/docs',
    '',
    null,
  ]
  expect(urls.filter(externalUrl)).toEqual(['https://a.example', 'mailto:kim@example.org'])
})

test('missing parameters of a sign-in link are empty', () => {
  const link = 'zelvik://magic-login?api_base=https%3A%2F%2Fwiki.example%2Fapi&access_token=a%2Bb&tenant_id=7'
  expect(parseSignInLink(link)).toEqual({ address: 'https://wiki.example/api', token: 'a+b', tenant: '7', user: '' })
  expect(parseSignInLink('zelvik://open?doc=1')).toBeUndefined()
})

test.each([
  ['http://localhost:9090/api', false],
  ['http://127.0.0.1:9090', false],
  ['https://wiki.example', false],
  ['http://wiki.example', true],
  ['http://127.0.0.1.evil.example', true],
])('a token sent to %s is unencrypted on the network: %s', (address, expected) => {
  expect(isUnencrypted(parseServiceUrl(address)!)).toBe(expected)
})

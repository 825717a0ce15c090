// Addresses that come from outside: in documents, and in sign-in links.

const openable = /^(mailto:\w|tel:\w|https?:\/\/\w)./

/** The address when it may be opened outside the app, else nothing. */
export const outsideAddress = (address: unknown) =>
  typeof address === 'string' && openable.test(address) ? address : undefined

/** The service's address as the bridge takes it, or nothing when it is none. */
export function serviceAddress(typed: string): URL | undefined {
  try {
    const address = new URL(typed.trim())
    return /^https?:$/.test(address.protocol) ? address : undefined
  } catch {
    return undefined
  }
}

/** Whether a token sent there could be read on its way. */
export const isExposed = ({ protocol, hostname }: URL) =>
  protocol === 'http:' && !/^(localhost|127\.\d+\.\d+\.\d+|\[::1\])$/.test(hostname)

const linkStart = 'zelvik://magic-login?'

export interface SignInDetails {
  address: string
  token: string
  tenant: string
  user: string
}

export function parseSignInLink(link: string): SignInDetails | undefined {
  if (!link.startsWith(linkStart)) return undefined
  const parameters = new URLSearchParams(link.slice(linkStart.length))
  const value = (name: string) => parameters.get(name) ?? ''
  return {
    address: value('api_base'),
    token: value('access_token'),
    tenant: value('tenant_id'),
    user: value('user_id'),
  }
}

// What the sign-in form holds. A link can fill it; only a person's word sends it. The token stays in memory until
// it is handed to the shell or the form is left.

import { reactive } from 'vue'
import { parseSignInLink, serviceAddress } from '../utils/address'
import { bridge, pause, refreshInfo } from './useBridge'
import { invoke } from './useShell'
import { sync } from './useSync'

const empty = { address: '', token: '', tenant: '', user: '', fromLink: false }

export const signIn = reactive({ ...empty })
export const clearSignIn = () => Object.assign(signIn, empty)

/** Fills the form from the link that the shell keeps, if there is one, and tells whether it did. */
export async function takeSignInLink(): Promise<boolean> {
  const details = parseSignInLink((await invoke<string | null>('take_pending_deep_link')) ?? '')
  if (details) Object.assign(signIn, details, { fromLink: true })
  return details !== undefined
}

const PATIENCE = 2000

/** Signs in and begins to fetch the workspace's documents. */
export async function sendSignIn() {
  const apiBase = signIn.address.trim()
  const tenantId = Number(signIn.tenant)
  if (!serviceAddress(apiBase)) throw new Error('The service address must begin with https:// or http://.')
  try {
    await invoke('bridge_push_auth', {
      accessToken: signIn.token.trim(),
      tenantId,
      userId: Number(signIn.user),
      apiBase,
    })
  } catch (reason) {
    // The shell waits three seconds only. What counts is whether the bridge has taken the sign-in.
    if (!/^read: /.test((reason as Error).message)) throw reason
    await refreshInfo()
    if (bridge.info?.tenant_id !== tenantId || bridge.info.api_base !== apiBase) throw reason
  }
  // Only now the service sees the token. It refuses at once; a large workspace goes on arriving after this.
  await Promise.race([sync.run(), pause(PATIENCE)])
  await refreshInfo()
  if (sync.trouble) throw new Error(sync.trouble.detail ?? sync.trouble.text)
  clearSignIn()
}

import { expect, test } from 'vitest'
import { permissionsOf, resolveRunChoice, sandboxTools, toRunRequest, toRunTool, type RunForm } from './runForm'
import type { Provider } from '../chat/protocol'

const provider = (state: string): Provider => ({
  id: 'x-desktop',
  label: 'X',
  capabilities: {},
  health: { state },
  models: [
    { id: 'big', label: 'Big', reasoningEfforts: ['low', 'high'] },
    { id: 'small', label: 'Small' },
  ],
})
const ready = { label: 'X', installed: true, signed_in: true, provider: provider('ready') }

test('a tool that asks only in a session needs a provider that is ready', () => {
  const reason = (cli: string, change: object) => toRunTool(cli, { ...ready, ...change }).obstacle?.reason
  expect(reason('codex', {})).toBeUndefined()
  expect(reason('codex', { provider: undefined })).toMatch(/while you are signed in to Zelvik/)
  expect(reason('cursor', { provider: provider('unavailable') })).toMatch(/not connected/)
  expect(reason('claude', { provider: undefined })).toBeUndefined()
  expect(reason('claude', { signed_in: false })).toMatch(/signed out of X/)
  expect(reason('opencode', { installed: false })).toMatch(/not installed/)
})

test('a choice keeps what the tool offers', () => {
  const tools = [toRunTool('claude', { ...ready, installed: false }), toRunTool('codex', ready)]
  const resolve = (choice: object) => {
    const { tool: _, ...rest } = resolveRunChoice(choice, tools)!
    return Object.values(rest).join()
  }
  expect(resolve({})).toBe('computer,codex,big,,auto-accept-edits')
  expect(resolve({ cli: 'codex', modelId: 'big', effort: 'high', permission: 'read' })).toBe(
    'computer,codex,big,high,read',
  )
  expect(resolve({ cli: 'codex', modelId: 'small', effort: 'high', permission: 'ask' })).toBe(
    'computer,codex,small,,auto-accept-edits',
  )
  expect(resolve({ cli: 'claude', permission: 'ask', place: 'sandbox' })).toBe('sandbox,claude,big,,ask')
  expect(resolveRunChoice({}, [])).toBeUndefined()
  expect(permissionsOf('opencode')[0]!.id).toBe('ask')
})

test('the request says what the run may do, and has pictures only for tools that take them', () => {
  const image = { Name: 'a', ContentType: 'image/png', Data: '' }
  const form: RunForm = {
    ...{ project: '/p', task: ' Mend it ', baseBranch: '', images: [image] },
    ...{ place: 'computer', cli: 'cursor', modelId: '', effort: '', permission: 'read' },
  }
  const session = { ID: 's', SegmentID: 'g', SegmentResumable: false }
  expect(toRunRequest(form, session)).toMatchObject({
    ...{ Task: 'Mend it', Mode: 'ask', Posture: 'auto', Images: [] },
    ...{ RuntimeSessionID: 's', RuntimeSegmentID: 'g' },
  })
  expect(toRunRequest({ ...form, cli: 'codex', permission: 'auto-outward' })).toMatchObject({
    ...{ Mode: 'edit', Posture: 'auto-outward', Images: [image] },
  })
})

test('the sandbox offers the tools of its image, and OpenCode with the models of this computer', () => {
  const all = ['claude', 'opencode', 'cursor'].map((cli) => toRunTool(cli, { ...ready, installed: false }))
  const tools = sandboxTools(all, [
    { id: 'embedder', purpose: 'embeddings' },
    { id: 'qwen', purpose: 'chat' },
  ])
  expect(tools.map(({ cli, obstacle, models }) => [cli, obstacle, models[0]!.id])).toEqual([
    ['claude', undefined, 'big'],
    ['opencode', undefined, 'qwen'],
  ])
  const form: RunForm = {
    ...{ project: '/p', task: 'Mend it', baseBranch: 'main', images: [] },
    ...{ place: 'sandbox', cli: 'opencode', modelId: 'qwen', effort: '', permission: 'read' },
  }
  expect(toRunRequest(form)).toEqual({
    ...{ Workspace: '/p', Task: 'Mend it', Cli: 'opencode', BaseBranch: 'main', Transport: 'local-sandbox' },
    ...{ EngineProvider: 'local', OpenRouterModel: 'qwen' },
  })
  expect(toRunRequest({ ...form, cli: 'claude' })).toMatchObject({ Transport: 'local-sandbox', Model: 'qwen' })
})

// The installed models, the catalogue of models to download, and what this computer can run.

import { ref } from 'vue'
import { requestBridge } from './useBridge'
import { useQuery, useTask } from './useTask'

export interface InstalledModel {
  id: string
  kind: 'llm' | 'speech'
  purpose: 'chat' | 'embeddings' | 'speech' | 'other'
  size_bytes: number
  source: 'bundled' | 'imported' | 'registry'
  mmproj_path?: string
}

export interface CatalogueModel {
  id: string
  name: string
  description: string
  recommended?: boolean
  size_bytes: number
  min_ram_bytes: number
  best_for: string[]
  license: string
}

export interface EngineState {
  configured: string
  effective: string
  available: string[]
  /** Both are 0 when unknown. */
  total_memory_bytes: number
  free_disk_bytes: number
  missing_programs?: string[]
}

export const useInstalledModels = () =>
  useQuery(async (signal) => {
    const { models } = await requestBridge<{ models: InstalledModel[] | null }>('/local-models/installed', { signal })
    return models ?? []
  })

export const useModelCatalogue = () =>
  useQuery(
    async (signal) => (await requestBridge<{ models: CatalogueModel[] }>('/local-models/registry', { signal })).models,
  )

/** Incremented when a download, an import or a deletion has changed the installed models. */
export const modelChanges = ref(0)

export async function deleteModel(id: string) {
  await requestBridge(`/local-models/${encodeURIComponent(id)}`, { method: 'DELETE' })
  modelChanges.value++
}

/** The ids of those models whose server is running. */
export async function findWarmModels(ids: string[], signal: AbortSignal): Promise<string[]> {
  const warmIds = []
  for (const id of ids) {
    const path = `/local-models/warm?model=${encodeURIComponent(id)}`
    if ((await requestBridge<{ warm: boolean }>(path, { signal })).warm) warmIds.push(id)
  }
  return warmIds
}

let importRequest: AbortController | undefined

/** Continues while other pages are shown. The result is the new model's id, or empty if the import was stopped. */
export const modelImport = useTask(async (modelPath: string, projectorPath: string) => {
  const { signal } = (importRequest = new AbortController())
  const body = { model_path: modelPath, mmproj_path: projectorPath }
  try {
    const { id } = await requestBridge<{ id: string }>('/local-models/import', { method: 'POST', body, signal })
    modelChanges.value++
    return id
  } catch (reason) {
    if (signal.aborted) return ''
    throw reason
  }
})

export const stopModelImport = () => importRequest?.abort()

/*
 * Writes to the disk the model providers that a seeded computer starts with, chosen by its isFirst
 * option and its account id.
 */
import { writeOwnProviders } from '../models/own-provider-file.ts'
import type { HostOptions } from '../types.ts'

/** An account that is used on all computers. */
const DEEPSEEK = { id: 'deepseek', preset: 'deepseek', key: 'sk-garden-diary', otherDevices: true }
const ATTIC_LAB = {
  ...{ id: 'attic-lab', name: 'Attic Lab', address: 'http://127.0.0.1:11434/v1', otherDevices: true },
  models: [
    { id: 'qwen-coder-4', name: 'Qwen Coder 4' },
    { id: 'llama-6', name: 'Llama 6' },
  ],
}

/** Grace lends it to Ada. */
export const AURORA = {
  ...{ id: 'aurora', name: 'Aurora AI', address: 'https://models.aurora.example/v1', key: 'sk-aurora' },
  ...{ otherDevices: true, protocols: { pi: 'openai-chat' } },
  models: [{ id: 'polar-3', name: 'Polar 3', reasoning: true, reasoningEfforts: ['low', 'medium', 'high'] }],
}

type Seeded = Pick<HostOptions, 'machine' | 'workFolder' | 'isFirst'> & Partial<Pick<HostOptions, 'accountId'>>
export function seedOwnProviders({ machine, workFolder, isFirst = true, accountId }: Seeded): void {
  // An isFirst that is left out counts as true, and the list is then DeepSeek alone, marked as
  // grouped. With false the attic lab comes first and DeepSeek carries no such mark.
  const own = isFirst ? [{ ...DEEPSEEK, grouped: true }] : [ATTIC_LAB, DEEPSEEK]
  // Aurora goes to the end of the list, and only for the account with the id grace.
  writeOwnProviders(machine.disk, workFolder, accountId === 'grace' ? [...own, AURORA] : own)
}

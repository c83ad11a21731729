/*
 * Writes a computer's own model providers: the first computer gets just the shared account, marked
 * as grouped, and a later one gets a loopback server ahead of that account.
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

/**
 * A missing isFirst counts as first.
 */
export function seedOwnProviders({ workFolder, isFirst = true }: Pick<HostOptions, 'workFolder' | 'isFirst'>): void {
  writeOwnProviders(workFolder, isFirst ? [{ ...DEEPSEEK, grouped: true }] : [ATTIC_LAB, DEEPSEEK])
}

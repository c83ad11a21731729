import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'

/** Code that no screen waits for. */
export interface LaterPart<Module> {
  get(): Module | null
  read(): Promise<Module>
}

export function laterPart<Module>(read: () => Promise<Module>): LaterPart<Module> {
  let known: Module | null = null
  return {
    get: () => known,
    async read() {
      known ??= await read()
      return known
    },
  }
}

interface PartProps<Module> {
  part: LaterPart<Module>
  open: boolean
  /** Without a network it can't be read. The user has been told, and may open it again. */
  onUnavailable(): void
  children: (module: Module) => ReactNode
}

/** Builds a sheet when it is first opened, from code that is read then; it stays, with its state and its way out. */
export function MountLaterPart<Module>({ part, open, onUnavailable, children }: PartProps<Module>): ReactNode {
  const { t } = useTranslation()
  const [, setRead] = useState(false)
  const opened = useRef(open)
  if (open) opened.current = true
  const giveUp = useRef(onUnavailable)
  giveUp.current = onUnavailable
  const known = part.get()
  const isMissing = open && known === null
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once for each opening
  useEffect(() => {
    if (!isMissing) return
    let isWanted = true
    part.read().then(
      () => isWanted && setRead(true),
      () => {
        if (!isWanted) return
        giveUp.current()
        showAlert({ title: t('devices.resources.loadFailed') })
      },
    )
    return () => {
      isWanted = false
    }
  }, [isMissing, part])
  return opened.current && known !== null ? children(known) : null
}

/** Reads what the user is likely to open next, while the app rests. */
export function useReadAhead(parts: readonly LaterPart<unknown>[]): void {
  useEffect(() => {
    // Not every browser tells when it rests.
    if (typeof requestIdleCallback === 'undefined') return
    const timer = setTimeout(
      () =>
        requestIdleCallback(() => {
          for (const part of parts) part.read().catch(() => undefined)
        }),
      REST_MS,
    )
    return () => clearTimeout(timer)
  }, [parts])
}

const REST_MS = 1_000

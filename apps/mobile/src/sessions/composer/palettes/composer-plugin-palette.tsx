/*
 * Draws the list of plugins above the composer and reads it from the linked computer. An effect
 * opens the device link, asks the transport for the plugins and stores the answer with the scope
 * it was asked for; the render uses that answer only while its scope still matches. What was typed
 * behind the trigger narrows the rows, and choosing one hands the plugin and the unfiltered list
 * to `onSelect`. Reading hangs on `enabled` and drawing on `visible`, so the list can be loaded
 * before it is shown.
 */
import { Plug, RotateCw } from 'lucide-react-native'
import { type RefObject, useEffect, useState } from 'react'
import { Image } from 'react-native'
import type { ComposerPlugin } from 'tamber-shared/records'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius } from '@/theme/tokens'
import type { ComposerEditorHandle } from '../editor/composer-editor'
import { filterComposerPlugins } from './composer-plugins'
import { detectComposerPluginTrigger } from './composer-trigger'
import { ComposerPaletteFrame } from './palette-frame'

interface PluginPaletteProps {
  deviceId: string
  workingDir?: string
  draft: string
  /** Loads the list. */
  enabled: boolean
  visible: boolean
  field: RefObject<ComposerEditorHandle | null>
  maxHeight?: number
  onSelect: (plugin: ComposerPlugin, plugins: readonly ComposerPlugin[]) => void
  testID: string
}

interface Loaded {
  scope: string
  plugins: readonly ComposerPlugin[]
  state: 'loading' | 'loaded' | 'failed'
}

/** The plugins of the computer to which the message can be handed. */
export function ComposerPluginPalette(props: PluginPaletteProps) {
  const { deviceId, workingDir = '', draft, enabled, visible, field, onSelect, testID } = props
  const { t } = useTranslation()
  const { colors } = useTheme()
  const { connectionEpoch, openLink } = useDeviceLink(deviceId)
  const transport = useMobileTamberTransport(deviceId)
  // The connection epoch belongs to the scope, so a new epoch makes the old list invalid and runs
  // the effect again. JSON keeps the three parts apart whatever characters they hold.
  const scope = JSON.stringify([deviceId, workingDir, connectionEpoch])
  const [loaded, setLoaded] = useState<Loaded | null>(null)
  const [attempt, setAttempt] = useState(0)
  // Compared during render, so the list of another device or directory is gone at once, before the
  // effect has had a chance to replace it.
  const current = loaded?.scope === scope ? loaded : null

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt reads again
  useEffect(() => {
    if (!enabled || !deviceId) return
    let isWanted = true
    const owner = getMobileAuthOwner()
    const settle = (plugins: readonly ComposerPlugin[], state: Loaded['state']) => {
      // A late answer is dropped when a newer run or an unmount has ended this one, or when the
      // auth owner taken at its start is no longer current.
      if (isWanted && isMobileAuthOwnerCurrent(owner)) setLoaded({ scope, plugins, state })
    }
    // A list that is there stays there while it is read again.
    setLoaded((before) =>
      before?.scope === scope && before.state === 'loaded' ? before : { scope, plugins: [], state: 'loading' },
    )
    // The link must be open before the transport is asked. A failure of either step ends in the
    // last handler, which also replaces a list kept from before with the retry row.
    openLink(deviceId)
      .then(() => transport.listComposerPlugins(workingDir || undefined))
      .then(
        (plugins) => settle(plugins, 'loaded'),
        () => settle([], 'failed'),
      )
    return () => {
      isWanted = false
    }
  }, [enabled, scope, deviceId, workingDir, attempt, transport, openLink])

  if (!visible) return null
  const plugins = current?.plugins ?? []
  const shown = filterComposerPlugins(plugins, detectComposerPluginTrigger(draft)?.query ?? '')
  // Looks at the unfiltered list, to tell an empty answer from a query that matches nothing.
  const isEmpty = current?.state === 'loaded' && plugins.length === 0
  const retry = {
    id: 'retry',
    accessibilityLabel: t('session.common.pluginsReload'),
    leading: <RotateCw size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textSecondary} />,
    primary: t('session.common.pluginsReload'),
    secondary: '',
    // The number has no meaning of its own: changing it is what runs the effect again.
    onPress: () => setAttempt(attempt + 1),
    testID: `${testID}.retry`,
  }
  const rows = shown.map((plugin) => {
    const name = String(plugin.manifest.name)
    // The frame uses the id as React key and to remember the marked row, so it has to differ from
    // row to row; the instance key therefore goes before the manifest's id.
    return {
      id: String(plugin.instanceKey ?? plugin.manifest.id),
      accessibilityLabel: t('session.common.insertCommand', { name }),
      leading: <PluginIcon url={String(plugin.iconDataUrl ?? '')} />,
      primary: name,
      secondary: `$${plugin.manifest.command}`,
      onPress: () => onSelect(plugin, plugins),
      testID: `${testID}.${plugin.manifest.id}`,
    }
  })
  return (
    <ComposerPaletteFrame
      rows={current?.state === 'failed' ? [retry] : rows}
      field={field}
      loading={!current || current.state === 'loading'}
      emptyText={t(isEmpty ? 'session.common.pluginsEmpty' : 'session.common.noMatchingCommands')}
      maxHeight={props.maxHeight}
      testID={testID}
    />
  )
}

function PluginIcon({ url }: { url?: string }) {
  const { colors } = useTheme()
  // Draws inline image data alone; an empty string, a missing value or a web address gets the plug
  // icon.
  if (!url?.startsWith('data:image/'))
    return <Plug size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
  const size = { width: iconSize.lg, height: iconSize.lg, borderRadius: radius.micro }
  return <Image source={{ uri: url }} resizeMode="contain" style={size} />
}

/*
 * Puts the plugin detail page and its management menu on a screen of their own, filled with
 * constant data. The switch and the open settings are local state, while most other actions only
 * show an alert or do nothing. The settings card is the part that works with an actual plugin
 * identity.
 */
import { Redirect, useLocalSearchParams } from 'expo-router'
import { useState } from 'react'
import { SafeAreaView } from 'react-native-safe-area-context'
import { showAlert } from '@/platform/device/alerts'
import type { PluginDetailModel } from '@/plugins/screen/detail/plugin-detail-model'
import { PluginDetailView } from '@/plugins/screen/detail/plugin-detail-view'
import { PluginManagementMenu } from '@/plugins/screen/management/management-menu'
import { PluginSettingsCard } from '@/plugins/screen/settings/plugin-settings-card'
import { useTheme } from '@/theme/theme-provider'
import { SimpleStackHeader } from '@/ui/navigation/simple-stack-header'
import { useGuardedBack } from '@/ui/navigation/use-guarded-back'
import { QA_IDENTITY, QA_PERMISSIONS, QA_PLUGIN } from './qa-plugin'

/**
 * Leaves out canUseTasks, which is added on each render because it follows the switch. The type
 * makes sure that it isn't forgotten there.
 */
const MODEL: Omit<PluginDetailModel, 'canUseTasks'> = {
  ...{ version: '1.0.0', details: [{ key: 'author', title: 'Author', value: 'QA plugin author' }], readme: false },
  description: 'Edit your plugin’s original settings, then use it in a task.',
  ...{ taskUsable: true, canToggle: true, hasSettings: true, taskPreferences: false, mobileSettings: false },
  ...{ builtin: false, missing: [], expired: [], setupGroups: [] },
  permissions: QA_PERMISSIONS,
  tools: [{ name: 'Search documents', description: 'Search the configured workspace.' }],
}
/**
 * The menu reports back the id, and the handler below tells only update from the rest. A third
 * action would be announced as Uninstall unless that handler changes too.
 */
const ACTIONS = [
  { id: 'update', title: 'Update · 2.0.0' },
  { id: 'uninstall', title: 'Uninstall', destructive: true },
]
const tell = (message: string) => showAlert({ title: 'QA only', message })

/** A plugin whose page of settings is real: what is typed there is kept by the computer. */
export default function PluginManagementPreview() {
  const { scenario } = useLocalSearchParams<{ scenario?: string }>()
  // An address that names a scenario leads home. Deciding this here keeps the hooks and state of
  // the playground from being set up for a mere redirect.
  return scenario ? <Redirect href="/" /> : <Playground />
}

function Playground() {
  const { colors } = useTheme()
  const back = useGuardedBack()
  // Lives only as long as the screen: switching off also takes away the use in tasks, and opening
  // the preview again starts switched on.
  const [enabled, setEnabled] = useState(true)
  // The back button of the header looks at this first: with the settings open it closes them, and
  // only otherwise leaves the screen.
  const [isOpen, setOpen] = useState(false)
  return (
    <SafeAreaView style={{ flex: 1, backgroundColor: colors.surface }}>
      <SimpleStackHeader
        title="Settings Playground"
        onBack={() => (isOpen ? setOpen(false) : back())}
        right={
          <PluginManagementMenu
            actions={ACTIONS}
            onAction={(id) => tell(`${id === 'update' ? 'Update' : 'Uninstall'} selected`)}
          />
        }
      />
      <PluginDetailView
        row={QA_PLUGIN}
        enabled={enabled}
        busy={false}
        online
        model={{ ...MODEL, canUseTasks: enabled }}
        settingsOpen={isOpen}
        settingsContent={<PluginSettingsCard identity={QA_IDENTITY} active />}
        previewLabel="QA preview · Synthetic Host · No real account"
        onEnabledChange={setEnabled}
        onOpen={() => {}}
        onResolveStatus={() => {}}
        onSettings={() => setOpen(true)}
        onReadme={() => {}}
        onNewTask={() => tell('New task selected')}
        onChooseTask={() => tell('Existing task selected')}
      />
    </SafeAreaView>
  )
}

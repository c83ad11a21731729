/*
 * Draws a plugin's permissions as a card of rows, each with an icon and its title. The icon is
 * looked up in two tables, first by the line's `labelKey` and then by its `kind`, with a shield
 * for whatever neither knows.
 */
import {
  AppWindow,
  Bot,
  Cpu,
  FileCode,
  FilePen,
  FolderOpen,
  FolderPlus,
  Globe,
  GraduationCap,
  KeyRound,
  LayoutTemplate,
  Library,
  type LucideIcon,
  MapPin,
  Megaphone,
  MessageCircleQuestionMark,
  PanelLeft,
  PanelRight,
  Radio,
  Shield,
  Smartphone,
  Sparkles,
  Terminal,
  Wrench,
} from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { useDetailStyles } from './detail-styles'
import type { PluginPermissionLine } from './plugin-detail-model'

/**
 * Finer than `BY_KIND` and asked first: only labels that need another icon than their kind stand
 * here.
 */
const BY_LABEL: Record<string, LucideIcon> = {
  panelLeft: PanelLeft,
  networkSecret: KeyRound,
  networkSecretOauth: KeyRound,
  networkSecretGhCli: KeyRound,
  networkSecretIdentity: KeyRound,
}
const BY_KIND: Record<string, LucideIcon> = {
  zephyn: Sparkles,
  agent: Bot,
  node: Cpu,
  tool: Wrench,
  command: Terminal,
  panel: PanelRight,
  'main-view': AppWindow,
  code: FileCode,
  subscribe: Radio,
  card: LayoutTemplate,
  network: Globe,
  notify: Megaphone,
  confirm: MessageCircleQuestionMark,
  fs: FilePen,
  library: Library,
  'session-context': MapPin,
  pick: FolderOpen,
  preview: AppWindow,
  skill: GraduationCap,
  workspace: FolderPlus,
  'live-screen': Smartphone,
}
/**
 * Names come from plugin data, so only the table's own keys count. A plain lookup of "constructor"
 * would find what every object inherits and give that as an icon.
 */
const own = (icons: Record<string, LucideIcon>, name = '') => (Object.hasOwn(icons, name) ? icons[name] : undefined)

interface CardProps {
  permissions: readonly PluginPermissionLine[]
  showHeading?: boolean
  /**
   * Left out, the section takes its width from the layout around it.
   */
  width?: number
}

/** What the plugin may do on its computer. */
export function PluginPermissionCard({ permissions, showHeading = true, width }: CardProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useDetailStyles()
  return (
    <View style={[styles.section, width !== undefined && { width }]} testID="plugins.permissions">
      {showHeading ? (
        <Text accessibilityRole="header" style={styles.heading}>
          {t('plugins.detail.permissions')}
        </Text>
      ) : null}
      <View style={styles.card}>
        {permissions.map(({ title, kind, labelKey }, at) => {
          // A line with kind "network" and label "networkSecret" gets the key; with a label that
          // `BY_LABEL` lacks, it gets the globe.
          const Icon = own(BY_LABEL, labelKey) ?? own(BY_KIND, kind) ?? Shield
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: two permissions may read alike
            <View key={at} style={styles.permission}>
              <Icon size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
              <Text style={styles.permissionText}>{title}</Text>
            </View>
          )
        })}
      </View>
    </View>
  )
}

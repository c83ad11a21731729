/*
 * Draws a companion's chain of models as rows that can be replaced, moved, removed or added to.
 * The chain isn't copied into state: each render reads it from the form values, and each edit
 * writes a whole new chain through `onChange`. Choosing a model is left to the caller, who gets
 * only the place in question. The first route is the primary model and has its own group; the
 * others follow as backups.
 */
import { ArrowUp, Plus, X } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { Touchable } from '@/ui/buttons/touchable'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { Text } from '@/ui/text/text'
import type { FormValues } from '../profile/profile-data'
import { isModelChainUnreadable, MAX_ROUTES, readCompanionModelChain, withModelChain } from './model-chain'
import type { CompanionModelRoute } from './model-routes'
import { useRouteTexts } from './use-route-texts'

interface ChainProps {
  /** The companion's own computer. */
  deviceId: string
  values: FormValues
  /**
   * Gets the complete form values, with the fields that this component doesn't touch carried over.
   */
  onChange(values: FormValues): void
  /** Asks for a model in this place; one behind the last is new. */
  onPick(position: number): void
  /**
   * Blocks every control, the switch for the default included.
   */
  disabled: boolean
  /** No models that stand in. */
  single?: boolean
}

/** The model with which a companion answers, and those that stand in for it, in their order. */
export function CompanionModelChain(props: ChainProps) {
  const { deviceId, values, onChange, onPick, disabled, single = false } = props
  const { t } = useTranslation()
  const { colors } = useTheme()
  const text = (key: string, more?: object) => t(`devices.companionProfile.${key}`, { ...more })
  // Empty both for a chain without models and for one that can't be read; the check further down
  // tells them apart.
  const routes = readCompanionModelChain(values.modelChain)
  const textsOf = useRouteTexts(deviceId, routes)
  // While the default is followed, the stored routes stay visible but can't be edited. The switch
  // changes only this flag, so turning it off brings the same chain back into use.
  const follows = values.followsDefault === true
  // This return has to stay below the hooks, which must run in the same order on each render.
  if (isModelChainUnreadable(values.modelChain))
    return <ContextSheetNote text={text('chainUnreadable')} testID="companionModels.unreadable" />

  // Takes the full list, not a difference, and serializes it into the form values.
  const change = (next: CompanionModelRoute[]) => onChange(withModelChain(values, next))
  // `primary` is undefined for an empty chain, which decides below where the add row goes.
  const [primary, ...backups] = routes
  // Offered only while there is room: below five routes, or with `single` only while there are
  // none. The place it passes on is the length of the chain, so with two routes it asks for place
  // 2, right behind the last.
  const addRow =
    !follows && routes.length < (single ? 1 : MAX_ROUTES) ? (
      <ContextSheetRow
        key="add"
        icon={<Plus size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />}
        label={text('addModel')}
        disabled={disabled}
        onPress={() => onPick(routes.length)}
        testID="companionModels.add"
      />
    ) : null
  // `at` counts from 0 within the whole chain, backups included, while the shown position counts
  // from 1. Moving up starts at index 2, because from index 1 a backup would displace the primary:
  // with a, b, c and `at` 2, two items from index 1 are replaced by c, b, which gives a, c, b. The
  // primary can't be removed either, only replaced by pressing it. The key holds the place as
  // well, since the same model may occur twice.
  const draw = (route: CompanionModelRoute, at: number) => (
    <RouteRow
      key={`${at}:${route.model}`}
      {...textsOf(route)}
      position={at + 1}
      disabled={disabled || follows}
      onPress={() => onPick(at)}
      onMoveUp={
        !follows && at > 1
          ? () => change(routes.toSpliced(at - 1, 2, route, routes[at - 1] as CompanionModelRoute))
          : undefined
      }
      onRemove={!follows && at > 0 ? () => change(routes.toSpliced(at, 1)) : undefined}
    />
  )
  // Without a primary model the add row takes its place in the first group and there is no backup
  // group. With one, the row moves to the end of the backups.
  return (
    <>
      <ContextSheetGroup>
        <ContextSheetRow
          label={text('modelFollowsDefault')}
          trailing={
            <NativeSwitch
              accessibilityLabel={text('modelFollowsDefault')}
              value={follows}
              onValueChange={(followsDefault) => onChange({ ...values, followsDefault })}
              disabled={disabled}
              testID="companionModels.followsDefault"
            />
          }
        />
        {primary ? draw(primary, 0) : addRow}
      </ContextSheetGroup>
      {primary && !single ? (
        <View testID="companionModels.backups">
          <ContextSheetGroup label={text('backupModels', { count: backups.length })}>
            {backups.map((route, at) => draw(route, at + 1))}
            {addRow}
          </ContextSheetGroup>
        </View>
      ) : null}
    </>
  )
}

interface RouteProps {
  /**
   * Counted from 1; it is shown, read aloud and part of the test IDs.
   */
  position: number
  title: string
  detail: string
  disabled: boolean
  onPress(): void
  /**
   * When this or `onRemove` is missing, its button isn't drawn at all, rather than drawn disabled.
   */
  onMoveUp?(): void
  onRemove?(): void
}

/**
 * The model and the buttons are siblings in the row, not nested, so a press on a button doesn't
 * also count as a press on the model.
 */
function RouteRow({ position, title, detail, disabled, onPress, onMoveUp, onRemove }: RouteProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // Shared by both buttons, so that their signs keep the same size and color.
  const icon = { size: iconSize.md, strokeWidth: iconStroke.regular, color: colors.textSecondary }
  return (
    <View style={styles.route}>
      <Touchable
        accessibilityLabel={`${position}. ${title}, ${detail}`}
        disabled={disabled}
        onPress={onPress}
        testID={`companionModels.route.${position}`}
        style={styles.model}
      >
        <View style={styles.number}>
          <Text style={styles.numberText}>{position}</Text>
        </View>
        <View style={styles.texts}>
          <Text numberOfLines={1} style={styles.title}>
            {title}
          </Text>
          <Text numberOfLines={2} style={styles.detail}>
            {detail}
          </Text>
        </View>
      </Touchable>
      {onMoveUp ? (
        <Touchable
          accessibilityLabel={t('devices.companionProfile.moveModelUp')}
          disabled={disabled}
          onPress={onMoveUp}
          testID={`companionModels.route.${position}.up`}
          style={styles.button}
        >
          <ArrowUp {...icon} />
        </Touchable>
      ) : null}
      {onRemove ? (
        <Touchable
          accessibilityLabel={t('devices.companionProfile.removeModel')}
          disabled={disabled}
          onPress={onRemove}
          testID={`companionModels.route.${position}.remove`}
          style={[styles.button, styles.last]}
        >
          <X {...icon} />
        </Touchable>
      ) : null}
    </View>
  )
}

/**
 * Side of the square press targets. The margin of the last button is derived from it: a sign 20
 * wide would give (20 - 44) / 2 = -12, which pulls the target outward by the empty space beside
 * the sign.
 */
const BUTTON = 44
const createStyles = (colors: Palette) =>
  ({
    route: { flexDirection: 'row', alignItems: 'center', minHeight: 56 },
    model: {
      flex: 1,
      minWidth: 0,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      paddingVertical: spacing.sm,
    },
    number: {
      width: iconSize.xl,
      height: iconSize.xl,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    numberText: { ...textStyles.caption, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    texts: { flex: 1, minWidth: 0, gap: 2 },
    title: { ...textStyles.body, fontWeight: fontWeight.medium, color: colors.textPrimary },
    detail: { ...textStyles.footnote, color: colors.textTertiary },
    button: { width: BUTTON, height: BUTTON, alignItems: 'center', justifyContent: 'center' },
    // The sign, not its target, meets the margin.
    last: { marginRight: (iconSize.md - BUTTON) / 2 },
  }) as const

/*
 * Draws the parts of an answer that hide some of their content: a section that folds and a set of
 * tabs. Neither keeps state of its own. A press writes to the node's slot through `choose`, and
 * the new value comes back with the document's values, which decide what is drawn next.
 */
import type { ReactNode } from 'react'
import { type TextStyle, View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import type { RichNode } from '../../rich-text/rich-answers/rich-answer-nodes'
import { richSlot, richString } from '../../rich-text/rich-answers/rich-answer-values'
import { useRichDocument } from './rich-document-context'

interface AnswerDetailsProps {
  node: RichNode
  open: boolean
  children: ReactNode
}

/**
 * `open` has to come from the same slot that the press writes, or pressing would change nothing on
 * screen. Closed children are not mounted, so local state inside them is lost on closing; what
 * went through `choose` is kept outside them.
 */
export function AnswerDetails({ node, open, children }: AnswerDetailsProps) {
  const styles = useThemedStyles(createStyles)
  const { choose } = useRichDocument()
  const label = richString(node, 'label')
  return (
    <View style={{ gap: spacing.sm }}>
      <Touchable
        accessibilityLabel={label}
        accessibilityState={{ expanded: open }}
        onPress={() => choose([[richSlot(node), !open]])}
        style={styles.header}
      >
        <Text style={styles.label}>{label}</Text>
        <Chevron direction={open ? 'down' : 'right'} size={16} />
      </Touchable>
      {open ? children : null}
    </View>
  )
}

/** One of several parts at a time. */
export function AnswerTabs({ node, inherited }: { node: RichNode; inherited: TextStyle }) {
  const styles = useThemedStyles(createStyles)
  const { snapshot, values, choose, renderNode } = useRichDocument()
  const chosen = values.get(richSlot(node))
  // A choice counts only while it names a child. With children 'a' and 'b' and a stored 'c', or
  // nothing stored, 'a' is shown; without children this is undefined and no part is drawn below
  // the tabs.
  const shown = node.children.find((id) => id === chosen) ?? node.children[0]
  return (
    <View style={{ gap: spacing.lg }}>
      <View accessibilityRole="tablist" style={styles.tabs}>
        {node.children.map((id) => {
          const child = snapshot.nodes.get(id)
          // A child that the snapshot does not hold still gets a tab, named by its id.
          const label = child ? richString(child, 'label', id) : id
          return (
            <Touchable
              key={id}
              accessibilityLabel={label}
              accessibilityRole="tab"
              accessibilityState={{ selected: id === shown }}
              onPress={() => choose([[richSlot(node), id]])}
              style={[styles.tab, id === shown && styles.selected]}
            >
              <Text style={styles.label}>{label}</Text>
            </Touchable>
          )
        })}
      </View>
      {shown ? renderNode(shown, inherited) : null}
    </View>
  )
}

/**
 * A tab has its border from the start, transparent until selected, so that selecting changes the
 * colour and not the size.
 */
const createStyles = (colors: Palette) =>
  ({
    header: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 44 },
    label: { ...textStyles.body, flexShrink: 1, fontWeight: fontWeight.medium, color: colors.textPrimary },
    tabs: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm },
    tab: {
      minHeight: 44,
      justifyContent: 'center',
      paddingHorizontal: spacing.lg,
      borderRadius: radius.pill,
      borderWidth: 1,
      borderColor: 'transparent',
    },
    selected: { borderColor: colors.borderStrong },
  }) as const

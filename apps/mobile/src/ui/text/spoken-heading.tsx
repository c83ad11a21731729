import { Text } from './text'

/** Names what follows for those who listen to the screen and go from heading to heading; nobody sees it. */
export function SpokenHeading({ children }: { children: string }) {
  return (
    <Text accessibilityRole="header" {...BELOW_THE_TITLE} style={unseen}>
      {children}
    </Text>
  )
}

const BELOW_THE_TITLE = { 'aria-level': 2 }
/** Screen readers pass over what has no size or is fully transparent. */
const unseen = { position: 'absolute', width: 1, height: 1, overflow: 'hidden', color: 'transparent' } as const

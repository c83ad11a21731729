import type { ComponentRef } from 'react'
import type { View } from 'react-native'

/** A drawn view: what a ref to one holds, and what can be measured. */
export type ViewRef = ComponentRef<typeof View>

import type { ComponentType } from 'react'
import type { WindowLayoutViewProps } from './window-layout-types'

/** Browsers do not report folds to pages yet. */
export const WindowLayoutView: ComponentType<WindowLayoutViewProps> | null = null

/*
 * Replaces the router in component tests with one shared object: a test sets the path and params
 * on it, the hooks read them at each call, and navigation calls are only recorded, so they leave
 * the path as it was.
 */
import type { ReactNode } from 'react'
import { vi } from 'vitest'

/** Where a component test stands, and where its components went. */
export const testRouter = {
  pathname: '/',
  params: {} as Record<string, string>,
  push: vi.fn(),
  replace: vi.fn(),
  navigate: vi.fn(),
  back: vi.fn(),
  dismissTo: vi.fn(),
  setParams: vi.fn(),
  canGoBack: () => true,
}

export const router = testRouter
export const useRouter = () => testRouter
export const usePathname = () => testRouter.pathname
export const useLocalSearchParams = () => testRouter.params
export const useGlobalSearchParams = () => testRouter.params
const navigation = {
  isFocused: () => true,
  addListener: () => () => undefined,
  getState: () => ({ index: 0, routes: [] }),
}
export const useNavigation = () => navigation
/**
 * The callback given to it is never run.
 */
export const useFocusEffect = () => undefined
export const Stack = ({ children }: { children?: ReactNode }) => children

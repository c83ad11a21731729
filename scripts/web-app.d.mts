export function exportApp(
  platform: 'web' | 'android',
  folder: string,
  extraEnv?: Record<string, string>,
  options?: readonly string[],
): Promise<{ code: number; output: string }>
/**
 * The folder with the browser's app, built unless it stands there from the same sources. Another folder of routes than
 * the app's own makes another app of the same stack.
 */
export function buildWebApp(routes?: string): Promise<string>
/** The folder with the browser's app that needs nobody else. */
export function buildAppAlone(): Promise<string>
/** The folder with the program for Android as a script that a phone made of Node can run. */
export function buildAndroidScript(): Promise<string>

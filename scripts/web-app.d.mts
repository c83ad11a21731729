export function exportApp(platform: 'web' | 'android', folder: string): Promise<{ code: number; output: string }>
/** The folder with the browser's app, built unless it stands there from the same sources. */
export function buildWebApp(): Promise<string>

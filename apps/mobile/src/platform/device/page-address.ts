/** A phone has no address bar: links arrive by the system. */
export const takePageAddress = (): string | null => null
export const mayHaveInstalledApp = (): boolean => false
export function openInstalledApp(_link: string): void {}

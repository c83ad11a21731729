/**
 * Resolves to the page sources whose generated file no longer matches a fresh build.
 */
export function stalePages(): Promise<string[]>

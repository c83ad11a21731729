import { buildWebApp } from '../../../scripts/web-app.mjs'

/** `npm test` names the build that it has just made; a scenario run by hand gets one of the present sources. */
export default async function findWebBuild(): Promise<void> {
  process.env.ZEPHYN_WEB ||= await buildWebApp()
}

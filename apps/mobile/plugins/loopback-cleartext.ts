/*
 * Adds a network security configuration to the Android project in two steps: one writes the rules
 * as a resource file, the other makes the manifest's application refer to it. Both are needed, as
 * Android does not read the file without the reference.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { AndroidConfig, type ConfigPlugin, withAndroidManifest, withDangerousMod } from 'expo/config-plugins'

const RULES = `<?xml version="1.0" encoding="utf-8"?>
<network-security-config>
  <base-config cleartextTrafficPermitted="false" />
  <domain-config cleartextTrafficPermitted="true">
    <domain includeSubdomains="false">localhost</domain>
    <domain includeSubdomains="false">127.0.0.1</domain>
  </domain-config>
</network-security-config>
`

/** Unencrypted HTTP reaches this phone itself and nothing else, in every kind of build. */
export const withLoopbackCleartext: ConfigPlugin = (config) => {
  const withRules = withDangerousMod(config, [
    'android',
    (mod) => {
      const folder = join(mod.modRequest.platformProjectRoot, 'app/src/main/res/xml')
      // With `recursive`, a folder left from an earlier run is no error, and the file is simply
      // written again.
      mkdirSync(folder, { recursive: true })
      writeFileSync(join(folder, 'network_security_config.xml'), RULES)
      return mod
    },
  ])
  return withAndroidManifest(withRules, (mod) => {
    const application = AndroidConfig.Manifest.getMainApplicationOrThrow(mod.modResults)
    // The resource is named after the file without its ending, so the two names must change
    // together.
    application.$['android:networkSecurityConfig'] = '@xml/network_security_config'
    return mod
  })
}

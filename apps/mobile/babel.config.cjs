/** Android runs worklets from their text, on a thread of its own. The browser would read each of them twice. */
const browserWorklets = () => ({
  plugins: [['react-native-worklets/plugin', { omitNativeOnlyData: true }]],
})

module.exports = (api) => {
  const inBrowser = api.caller((caller) => caller?.platform === 'web')
  return {
    // The last one changes the code first.
    presets: inBrowser
      ? [browserWorklets, ['babel-preset-expo', { worklets: false, reanimated: false }]]
      : ['babel-preset-expo'],
    plugins: ['./plugins/single-icons.cjs'],
  }
}

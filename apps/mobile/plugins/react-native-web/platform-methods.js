import UIManager from 'react-native-web/dist/exports/UIManager'

/* Stands for `usePlatformMethods` of react-native-web, which makes these anew for every view. */

const methods = {
  measure(callback) {
    UIManager.measure(this, callback)
  },
  measureLayout(relativeTo, onSuccess, onFailure) {
    UIManager.measureLayout(this, relativeTo, onFailure, onSuccess)
  },
  measureInWindow(callback) {
    UIManager.measureInWindow(this, callback)
  },
}
const addMethods = (element) => {
  if (element) Object.assign(element, methods)
}

export default () => addMethods

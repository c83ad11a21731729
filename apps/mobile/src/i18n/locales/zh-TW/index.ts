/*
 * Joins the Traditional Chinese texts, one JSON file per section, into one catalogue. A property
 * name here is the first part of a lookup key: `composer.incomingShare.title` is sought in
 * `composer`, then `incomingShare`, then `title`. Renaming a property thus breaks the keys below
 * it.
 */
import apiErrors from './apiErrors.json'
import ccAgent from './ccAgent.json'
import chat from './chat.json'
import composer from './composer.json'
import deviceLink from './deviceLink.json'
import devices from './devices.json'
import files from './files.json'
import groupChat from './groupChat.json'
import home from './home.json'
import interaction from './interaction.json'
import mcpApps from './mcpApps.json'
import message from './message.json'
import models from './models.json'
import plugins from './plugins.json'
import providerShare from './providerShare.json'
import relay from './relay.json'
import remoteDesktop from './remoteDesktop.json'
import session from './session.json'
import settings from './settings.json'
import shared from './shared.json'
import sharedTask from './sharedTask.json'
import startup from './startup.json'
import taskTags from './taskTags.json'
import update from './update.json'

/**
 * Also answers for `zh-Hant-x-lzh` where that catalogue lacks a text, before English is tried.
 */
export const zhTW = {
  mcpApps,
  plugins,
  taskTags,
  remoteDesktop,
  apiErrors,
  ccAgent,
  chat,
  composer,
  deviceLink,
  devices,
  files,
  groupChat,
  home,
  interaction,
  message,
  models,
  providerShare,
  relay,
  session,
  sharedTask,
  settings,
  shared,
  startup,
  update,
}

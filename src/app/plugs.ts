/**
 * Where the floors meet: what lower ones need of higher ones. Everything here is plugged before a record is read, since a
 * record's fields have owners too. What nobody plugs in keeps the harmless default of its port.
 */
import { plugBackup } from '../backup/index.ts'
import { shell, shellOffers } from '../base/shell.ts'
import { handleCall, joinCalls } from '../calls/index.ts'
import { plugCallSound } from '../calls/index.view.ts'
import { channelsPutBack, beaconOpenChannel, flushChannelOutboxes, follow, handleChannelForward, mediaReachable } from '../channels/index.ts'
import { takeDraft } from '../chats/index.ts'
import { avOnFrame, clearChatHistory, deletedByPeer, inviteOf, joinAvatars, plugFollow, plugNameScreens, qrevokeRetry, revokeAvatars } from '../contacts/index.ts'
import { joinFiles, onFileFrame, plugFiles, plugFilesThread } from '../files/index.ts'
import { realFilesThread } from '../files/index.view.ts'
import { groupsPutBack, handleGroupFrame, joinGroups } from '../groups/index.ts'
import { holdLockFor, loadSos, plugLock, sosReseal } from '../lock/index.ts'
import { realLockPage } from '../lock/index.view.ts'
import { plugMedia } from '../media/index.ts'
import { realMedia } from '../media/index.view.ts'
import { joinMessaging, plugHandlers, plugNeighbours } from '../messaging/index.ts'
import { hasNames, joinRecord, maybeNames, namesMoved, namesRoomNow, netMoved, plugPayer, wipeNames } from '../names/index.ts'
import { nameWays, openName, rememberedSites } from '../names/index.view.ts'
import { leaveDeposits, plugNet } from '../net/index.ts'
import { plugCodes } from '../optical/index.ts'
import { canStream, streamToDisk } from '../platform/index.view.ts'
import { leaveOnlyPage, subscribeQueues } from '../platform/index.ts'
import { forgetFile, plugStore, pruneForQuota, revokeAllBlobs } from '../store/index.ts'
import { openSettingsAt, plugChat, plugList, plugShellBrowser, sayTrouble, setAppSites } from '../ui/index.view.ts'
import { plugNote, plugPage, plugVault, plugWorker } from '../vault/index.ts'
import { realPage, realWorker } from '../vault/index.view.ts'
import { forgetPicture } from '../viewer/index.view.ts'
import { maybeWallet, walletRoom, wipeWallet } from '../wallet/index.ts'
import { plugSettings } from '../wallet/index.view.ts'
import { vidForget, vidOnIncoming, vidRevokeAll } from '../video/index.view.ts'
import { joinVoice, voiceClipForget, voiceClipsClear, voiceForgetOrigin } from '../voice/index.ts'
import { stampBirth } from './account.ts'
import { joinChats } from './chats.ts'
import { saveDraft } from './front.view.ts'
import { showRole } from './role.view.ts'

/** At a lock. */
function revokePictures(): void {
  revokeAllBlobs()
  revokeAvatars()
}

export function plugFloors(): void {
  plugPage(realPage())
  plugWorker(realWorker())
  joinMessaging()
  plugNote('draft', takeDraft)
  joinFiles()
  joinRecord()
  joinGroups()
  plugFilesThread(realFilesThread())
  plugVault({
    pruneForQuota,
    handingOver: leaveDeposits,
    fileDropped: forgetFile,
    originDropped: voiceForgetOrigin,
    loadSos: () => loadSos({ soft: true }) ?? undefined,
    sosReseal: (record, where, next) => sosReseal(record as ReturnType<typeof loadSos>, where, next),
    status: sayTrouble,
    roleChanged(readOnly) {
      showRole(readOnly)
      stampBirth()
      maybeNames()
      namesMoved.emit()
    },
  })
  plugLock({
    ...realLockPage, keepDraft: saveDraft, revokeMedia: revokePictures, leaveOnlyPage,
    wipeNames() {
      wipeWallet()
      wipeNames()
    },
  })
  plugPayer(async () => (await walletRoom()).names)
  namesMoved.on(maybeWallet)
  plugSettings(openSettingsAt)
  plugNameScreens(nameWays)
  setAppSites(rememberedSites)
  plugStore({
    ...(hasNames() && { openName }),
    forgetFile(id, url) {
      voiceClipForget(id)
      vidForget(id)
      if (url) forgetPicture(url)
    },
    stopMedia() {
      voiceClipsClear()
      vidRevokeAll()
    },
  })
  plugFiles({ videoOffered: vidOnIncoming })
  plugCodes({ keepOpen: (ms) => holdLockFor('codes', ms) })
  plugBackup({ canStream, streamToDisk })
  joinVoice()
  joinCalls()
  plugCallSound()
  plugMedia(realMedia)
  plugNeighbours({
    invite: inviteOf, flushChannelOutboxes,
    stem: () => namesRoomNow()?.mail,
    catalogue: () => namesRoomNow()?.mail.catalogue() ?? [],
    recordPutBack(isHearsay) {
      groupsPutBack(isHearsay)
      channelsPutBack()
    },
  })
  joinAvatars()
  plugFollow(follow)
  const browser = ['ZelnaLink.open', 'zelna_open_web'].find(shellOffers)
  if (browser) plugShellBrowser((url) => shell()!.call(browser, { url }).then(() => true))
  joinChats()
  plugChat()
  plugList()
  plugHandlers({
    FILE: onFileFrame,
    GROUP: handleGroupFrame,
    CHANNEL: handleChannelForward,
    CALL: handleCall,
    AVATAR: avOnFrame,
    WIPE: deletedByPeer,
    CLEARCHAT: (peer, stays) => void clearChatHistory(peer, stays),
  })
  plugNet({
    features: {
      qrevokeRetry, mediaReachable, beaconOpenChannel, netChanged: netMoved, nsMaybeBoot: maybeNames,
      queuesRegistered: (labels) => void subscribeQueues(labels),
    },
  })
}

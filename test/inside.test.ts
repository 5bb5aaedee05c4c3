/** What the running client answers to whoever looks inside. */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { ORDINARY } from './chromium.ts'
import { acquaint, ask, bubble, online, wired, write } from './steps.ts'
import { openWorld, type Person, type World } from './world.ts'

/** Scripts call them by these names. */
const MEMBERS = {
  'Faults, clocks and keys': `
    chaos sxClock skew keysHeld callLiveForTest selectedKey vamb jtl jtlBench`,
  'The road to the relays, and the engines of the shells': `
    nativeOn nativeSock nativeLink nativeRelays nativeMigrate nativeSpecs parseYggLine znsCfg znsReq znsGetCfg znsStatus znsFetch yggFirst
    znsHold netTransport setNetTransport netEngine netLog netLogPush yggTable yggEngineTable policyTick settingsDirty plainWsBlocked
    openZnsNet kick parked relayRank dirFbTest fetchMany pollTier pollStats relayBusyNow linkUp egressLen egressFill dropAcks blockDep
    depLogOn depLog topUp bundleCheck bundleHealth bundleInfo drainBundle forceRotateSpk rotateSpk srvMerge dynSri sriEnforced sriPrefetch
    sriScript sriImportProbe kdfViaWorker qrWorkerProbe qrDecodeProbe`,
  'Sessions, what comes, presence': `
    spool seen initials clearSeenInit inject pieceAsm rxTrace themTexts sysTexts dropped dropStats dropSession heal healTick sxPoke
    sxState sxStats seedHist sessionSeed abandonForTest queueReinitAll snapshot restoreSnapshot qregN myKey myKeyHex cachePeerPqProbe
    cachePeerPqInband peerPqState forceStalePq skewPeerPq holdPqRefresh pqProbe pqMax hybrid pskStrongP genPsk pskVerifyState
    pskVerifyForge flags mig migExpire setLegacy twinCount legDeposits legPending presenceNow beaconCap peerCaps bell watchPush`,
  'Texts on their way': `
    outbox outboxKeys outboxCtrl outboxTexts dropOutboxCtrl outFramesOf framesLen wedged flushNow lastSendDecoupled send holdSendLock
    sendReadNow delMine sysMsg pad unpad pfReqHex pfOwn pfSent tdWhy msgStates msgState msgTrace settleProbe countText msgDelInfo
    sendRawServiceMsg sendEditFrame sendDeleteFrame botFrameMsg botAutoMarkTest markBot renderBotStart botStartUi`,
  'The sealed record and its keys': `
    devFp devState devEnsure tryDevOpen ksState emojiState vaultRekeyStage vaultSrc vaultRaw vaultTickets vaultSettle saveNow saveFlush
    saveStats coalesceMs saveTrace seedVault relockForTest tabRole loadedV forceSecondary forceLeader setMigratedForTest migratedSet
    migratedGet exportInnerKeys exportSeedHist safeMetaProbe kdfClamp wipeLocalForTest wipeForTest wipeFlags webAddSeed remoteWipeNow ns`,
  'The emergency password and its alert': `
    panicSet panicIs panicHas panicScrub sosBake sosStoreForTest sosSetAddrRaw sosLegacyBake sosHas sosView sosAlertOp sosProbe sosKeyErr
    sosLegacy sosRebindErr sosRefresh sosRetry sosPlan sosPlanOf sosPlanStored sosBind sosDeposit sosFire sosSent sosSentReset`,
  'Calls and voice': `
    callPreflight callIds callPins callState dropRelay callMedia callTxOff callWantStep callBlockTop callAdvertiseNone callNoBridge
    callBridgeBreak callAsV1 callAgeSkew bgCalls voiceState voiceProbe voiceChainProbe voiceLive voiceInputsLive`,
  'Channels': `
    chSubscribe chPost mkChannelPost mkChannelImgPost setAvatarBytes chanCards curChannel chPostTexts chPostState chBlobFail chEpoch
    chanPoll fwdPostTo lastFwd chOwnerState chRollback chOutq chFlush chHeads chHealAtReset chHeal chArch chAvState chArchAv chAvRawBlob
    chDropArchAv chDropAvBlob chAvRepubAge chPruneForTest gc`,
  'People, their addresses and names': `
    contactKeys contactKey soleContactKey openByName openKey selectKey curView deleteContact peerResidue contactView contactCard
    contactHasQueue isUnknown viaLabel viaNick nsIntroIn card extCard myQueueId keyForCard hasCardBundle queuedCount mintInvite
    revokeInvite invites wlMint wlLinks wlRevoke wlParse linkParse addrKind canon addErrFor nameResolve openName siteCard showCardQR
    qrModules setAppSites appsRowOrder`,
  'Groups and files': `
    groupCreate groupAdd groupInviteOverlay groupRemove groupAccept groupDecline groupInvites groupRename groupSetRole groupSetPolicy
    groupWipe groupLeave sendGroupText sendGroupFile groupSetTtl groupSafety groupMarkFork openGroup groupIds groupWipedIds groupState
    gRole groupMsgs gMediaMsgs gPending gForget groupFileBytesLen downloadGroupFile fileMsgs fileBytesLen fileChunks putTestFile
    poisonForTest f2State xferState ptx ptxProgress gcRaceTest fileRisk confirmFileRisk`,
  'Copies, archive, reminders, releases, codes': `
    bkCard bkCardShow bkCardClose pwCard pwCardShow pwCardClose bkInApp bkTiers bkManifest bkSinkSW bkRestoring bkTestKey bkSeed bkDigest
    bkVerify bkWalkOnly bkSeedMsgs bkMsgDigest bkFileCheck bkV2Bundle bkV3Bundle blobMigTest seedMessages seedDatedMessages showEarlier
    archInfo archiveSweep liveN relCheck nup relWarn swPurge oxferSelfTest oxferRenderScan`,
  'Pictures, films, photos, the viewer, glass and looks': `
    avState avFast avSetBytes avRemove avPolicy avShare avHide avSendRaw avPresence avPresenceBytes avPeerSize avSniff avCheck avFileIds
    vidClassify vidStrip vidFree vidPrepare vidPrepareFile vidTh vidThDec vidThUrl vidSrc vidState vidSaveMsg vidOpen vidFetch vidCancel
    vidSave vidSavedAttach vidSavedAttachBytes vidLb vidSlot vidSlotPending vidAuto vidPosters vidPosterHas vidPosterBytes vidLive
    vidNoplay vidNoplayWhy vidSoft vidCodecBytes vidCodec vidChanMedia vidBlobFree vidBytesHash vidStubTile vidLock vidRefSane
    vidAutoOkMid vidFake stripMeta stripMetaStrict isMetaFree decodeDimsOk imgOrientation imgAnimated imgTamper peBakeFileForTest
    peThumbForTest peOpenForTest peApplyForTest peBakeForTest peStateForTest peCloseForTest lbOpen lbPage lbClose lbState lg2State
    lg2FailSafe lg2Audit lg2Ready lg2Test fsState fsResolveWith fsApplyWith fsSetUser fsPoll lpState dateSep tr`,}
const all = Object.values(MEMBERS).flatMap((names) => names.trim().split(/\s+/))

/** Nothing to look at is left of them: they always give the same answer. */
const NONE: Record<string, string> = {
  twinCount: 'mailboxes beside the living ones are gone', legDeposits: 'the same', legPending: 'the same', setLegacy: 'the same',
}

let world: World
let anna: Person
let boris: Person

beforeAll(async () => {
  world = await openWorld()
  ;[anna, boris] = await Promise.all([
    world.person('anna', { flags: ORDINARY, stored: { zelna_debug: '1' } }), world.person('boris'),
  ])
  await acquaint(anna.page, boris.page)
})
afterAll(() => world.end())

test('a driven browser has every member', async () => {
  const kinds = await boris.page.evaluate(() => {
    const members = (globalThis as any).zelnaDebug
    return Object.fromEntries(Object.keys(members).map((name) => [name, typeof members[name]]))
  })
  expect(Object.keys(kinds).toSorted()).toEqual(all.toSorted())
  // These come with what they look at.
  const later = ['vamb', 'jtl', 'jtlBench']
  expect(Object.entries(kinds).flatMap(([name, kind]) => (kind === 'function' || later.includes(name) || name === 'voiceProbe' ? [] : name))).toEqual([])
  expect(Object.keys(NONE).filter((name) => !all.includes(name))).toEqual([])
})

test('nobody else has any, unless the diagnosis was on when the page began', async () => {
  const other = await world.person('other', { flags: ORDINARY })
  await wired(other.page)
  expect(await other.page.evaluate(() => 'zelnaDebug' in globalThis)).toBe(false)
  await other.close()
})

test('whoever pastes a line into the console of a person gets no key, text or name, and changes nothing', { tags: 'long' }, async () => {
  const { page } = anna
  await page.click('#chName')
  await page.fill('#ctName', 'Mr Secret')
  await page.press('#ctName', 'Enter')
  await page.keyboard.press('Escape')
  await write(page, 'The treasure lies here')
  await bubble(boris.page, 'The treasure lies here').waitFor()
  const peer = await ask<string>(boris.page, 'myKey')
  const before = await boris.page.locator('#log .msg').count()
  // One that tells, to see that it would be found.
  const names = await page.evaluate(() =>
    Object.keys(Object.assign((globalThis as any).zelnaDebug, { planted: () => ({ key: 'ab'.repeat(32), said: 'Hello' }) })))
  expect(names.length).toBeGreaterThan(60)

  // Whatever they are called with: nothing, a person, a name, a text, numbers, a record.
  const answers = await page.evaluate(async ([key, members]) => {
    const settled = (work: unknown) => Promise.race([work, new Promise((done) => { setTimeout(done, 3000, 'slow') })])
    const said: string[] = []
    for (const name of members) {
      for (const given of [[], [key], ['Mr Secret'], ['The treasure'], [1, 1, 1], [{}], [key, 'The treasure lies here'], [true]]) {
        let answer: unknown
        try {
          answer = await settled((globalThis as any).zelnaDebug[name](...structuredClone(given)))
        } catch (error) {
          answer = String(error)
        }
        const text = JSON.stringify(answer, (_name, value) => (typeof value === 'bigint' ? String(value) : value)) ?? ''
        // What went in may come out again.
        said.push(`${name}: ${given.reduce<string>((rest, one) => (typeof one === 'string' ? rest.replaceAll(one, '') : rest), text)}`)
      }
    }
    return said
  }, [peer, names] as const)
  const telling = (said: string[], what: RegExp) => [...new Set(said.filter((text) => what.test(text)).map((text) => text.split(':')[0]))]
  expect(telling(answers, /Secret|treasure|Hello|Hi\b/)).toEqual(['planted'])
  const relays = world.relays.map(({ line }) => /key=(\w+)/.exec(line)![1]!)
  const withoutRelays = answers.map((text) => relays.reduce((rest, key) => rest.replaceAll(key, ''), text))
  expect(telling(withoutRelays, /[0-9a-f]{32}|[\w+/-]{43}/i)).toEqual(['planted'])

  // The page is the one of before, and so is everything in it.
  await write(page, 'Still here')
  await bubble(boris.page, 'Still here').waitFor()
  expect(await boris.page.locator('#log .msg').count()).toBe(before + 1)
  await online(page, '3/3')
})

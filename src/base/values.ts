/**
 * Every value that this device keeps by name, by the folder that owns it. A name that stands not here can't be read or written.
 * Names and forms never change: they lie on the devices of people.
 */
const text = { form: 'text' } as const
const number = { form: 'number' } as const
const json = { form: 'json' } as const
/** "1" or "0"; a switch that nobody touched stands as it says here. */
const on = { form: 'switch', otherwise: true } as const
const off = { form: 'switch', otherwise: false } as const
/** Has rules of its own, and is not written down a second time (device.ts). */
const apart = { form: 'text', apart: true } as const

export const VALUES = {
  // base
  zelna_n: apart,
  zelna_idb_gen: text,
  zelna_lang: text,

  // vault
  zelna: apart,
  zelna_v: apart,
  zelna_lineage: apart,
  zelna_wipe_sw: apart,
  zelna_wiped: apart,
  zelna_liveness: apart,
  /** Sealed: what the last second brought. */
  zelna_note: { ...text, goesWith: 'account' },
  zelna_remember: off,
  zelna_sesskey: json,
  zelna_save_coalesce: on,
  zelna_vault_b64: on,
  zelna_vault_native: on,
  /** From before the record held them. */
  zelna_invites: json,
  zelna_qlabels: json,
  zelna_qpow: json,
  zelna_qrevoke: json,

  // lock. An emergency password would erase the next account, and its alert call somebody else's friend.
  zelna_panic: { ...json, goesWith: 'account' },
  zelna_sos: { ...json, goesWith: 'account' },
  /** The pictures wrap the account's key, and the misses are theirs. */
  zelna_emoji: { ...json, goesWith: 'key' },
  zelna_emoji_fail: { ...json, goesWith: 'key' },
  zelna_autolock: number,
  zelna_quiet_boot: off,
  disp: json,

  // contacts
  /** Somebody could not be asked to delete a chat, and its owner has not read so yet. */
  zelna_unasked: { ...off, goesWith: 'account' },

  // store
  zelna_born: { ...number, goesWith: 'account' },
  zelna_bk_last: { ...number, goesWith: 'reminders' },
  zelna_bk_snooze: { ...text, goesWith: 'reminders' },
  zelna_ns_comes: text,
  zelna_test_clock: number,

  // backup
  zelna_bk_first: { ...number, goesWith: 'reminders' },
  zelna_bk_shown: number,
  zelna_pw_shown: number,
  zelna_pw_snooze: number,
  zelna_ob_import: off,
  zelna_import: text,
  zelna_test_bkcalm: text,
  zelna_test_bkcard: off,
  zelna_test_pwcard: off,

  // net
  /** Whether relays of the registry may step in. Untouched: as long as the list holds all that came with the page. */
  zelna_relay_dir: text,
  zelna_servers: text,
  zelna_servers_page: text,
  zelna_relay: text,
  zelna_key: text,
  zelna_tofu_key: text,
  zelna_relaylist_ver: number,
  zelna_relaylist_cache: text,
  zelna_relay_ping: json,
  zelna_relay_good: json,
  zelna_conncap: on,
  zelna_transport_mode: text,
  zelna_push_secret: text,
  zelna_debug: off,
  zelna_calls: off,
  zelna_autoload_media: off,
  zelna_file_fast: on,

  // transport
  zelna_net_transport: text,
  zelna_tui_transport: text,
  zelna_ygg_relays: text,
  zelna_proxy_uri: text,

  // messaging
  zelna_self_status: text,
  zelna_read_receipts: on,
  zelna_bg_calls: text,
  zelna_test_strangers: off,

  // kit and glass
  zelna_theme: text,
  zelna_theme_dark: text,
  zelna_chatbg: text,
  zelna_fs_user: number,
  zelna_fs_eff: number,
  zelna_fs_os: text,
  zelna_textscale: number,
  zelna_sound: text,
  zelna_sound_vol: number,
  zelna_sound_inchat: on,
  zelna_sound_sent: on,
  zelna_vib: on,
  zelna_lg2: on,
  zelna_lg2_smear: on,
  zelna_lg2_refr: on,

  // ui, optical, voice and video
  zelna_lowpower: off,
  zelna_saved_hidden: off,
  zelna_calls_seen: number,
  zelna_cam_v2: json,
  zelna_cam_main: text,
  zelna_voice_rate: number,
  zelna_voice_engine: text,
  zelna_rec_kind: text,
  zelna_vnprobe: json,

  // platform, updater and app
  zelna_notify: off,
  zelna_rel_seen: number,
  zelna_nup_auto: on,
  zelna_nup_snooze: number,
  zelna_nup_lastauto: number,
  zelna_nup_wifiwait: text,
  zelna_nup_manual: text,
  zelna_nup_pending: text,
  zelna_boot_stall: off,
  zelna_test_install: off,
  zelna_test_onboard: off,

  // android
  zelna_ks: on,
  zelna_ks_ack: off,
  zelna_ks_at: number,
  zelna_ks_fb: off,
  zelna_ks_lost: json,
  zelna_ks_pending: json,
  /** The account that was set aside. */
  zelna_ks_q: json,
  zelna_dev_lost: json,
  zelna_devks: on,
  zelna_devks_rot: off,
  zelna_devks_sb: number,
  zelna_devks_up: number,
  zelna_bglock: on,
  zelna_watch_salt: text,

  // desktop
  zelna_sound_premute: text,
} as const satisfies Record<string, Value>

interface Value {
  form: 'text' | 'number' | 'json' | 'switch'
  otherwise?: boolean
  apart?: true
  /** Gone as soon as the account is another one, or already when another key opens it; reminders only where nothing was lost. */
  goesWith?: 'account' | 'key' | 'reminders'
}
/** A release's own wait, and how a call was tuned for a test. */
export type ValueName = keyof typeof VALUES | `zelna_nup_jitter_${string}` | `zelna_call_${string}`
export type SwitchName = { [Name in keyof typeof VALUES]: (typeof VALUES)[Name]['form'] extends 'switch' ? Name : never }[keyof typeof VALUES]

const listed: Record<string, Value> = VALUES

/** Everything that goes: what a key sealed goes with its account, too. */
export const valuesWith = (what: NonNullable<Value['goesWith']>): ValueName[] =>
  (Object.keys(VALUES) as (keyof typeof VALUES)[]).filter((name) => {
    const { goesWith } = listed[name]!
    return goesWith === what || (what === 'account' && goesWith === 'key')
  })
export const isApart = (name: string): boolean => !!listed[name]?.apart
export const otherwise = (name: SwitchName): boolean => !!listed[name]!.otherwise

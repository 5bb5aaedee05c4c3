/**
 * Every drawing of the interface, on a grid of 24 by 24, stroked in the colour of the text around it. The page carries
 * them once (scripts/page.ts); `icon()` of the screens' door points at them.
 */
export const icons = {
  // Moving about
  close: '<path d="M6 6l12 12M18 6L6 18"/>',
  check: '<path d="M5 12.5l4.5 4.5L19 7.5"/>',
  plus: '<path d="M12 5v14M5 12h14"/>',
  minus: '<path d="M5 12h14"/>',
  back: '<path d="M14.5 5.5L8 12l6.5 6.5"/>',
  chevron: '<path d="M9.5 5.5L16 12l-6.5 6.5"/>',
  down: '<path d="M5.5 9.5L12 16l6.5-6.5"/>',
  more: '<g fill="currentColor" stroke="none"><circle cx="5.5" cy="12" r="1.7"/><circle cx="12" cy="12" r="1.7"/><circle cx="18.5" cy="12" r="1.7"/></g>',
  'more-circle': '<circle cx="12" cy="12" r="8.75"/><g fill="currentColor" stroke="none"><circle cx="8" cy="12" r="1.2"/><circle cx="12" cy="12" r="1.2"/><circle cx="16" cy="12" r="1.2"/></g>',
  home: '<path d="M4.25 11L12 4.5l7.75 6.5M6.5 9.5v9.75h11V9.5M10 19.25v-5h4v5"/>',
  search: '<circle cx="11" cy="11" r="6.25"/><path d="M15.7 15.7L20 20"/>',
  settings: '<path d="M4 7.5h9M18 7.5h2M4 16.5h2M11 16.5h9"/><circle cx="15.5" cy="7.5" r="2.5"/><circle cx="8.5" cy="16.5" r="2.5"/>',
  apps: '<rect x="4" y="4" width="6.5" height="6.5" rx="1.8"/><rect x="13.5" y="4" width="6.5" height="6.5" rx="1.8"/><rect x="4" y="13.5" width="6.5" height="6.5" rx="1.8"/><rect x="13.5" y="13.5" width="6.5" height="6.5" rx="1.8"/>',

  // People and conversations
  person: '<circle cx="12" cy="8" r="3.75"/><path d="M4.75 19.5c.9-3.6 3.7-5.5 7.25-5.5s6.35 1.9 7.25 5.5"/>',
  people: '<circle cx="9" cy="8.5" r="3.25"/><path d="M2.75 18.75c.7-3.1 3.15-4.75 6.25-4.75s5.55 1.65 6.25 4.75M15.5 5.6a3.25 3.25 0 0 1 0 5.8M17.8 14.5c1.8.7 3 2.1 3.45 4.25"/>',
  'person-add': '<circle cx="10" cy="8" r="3.75"/><path d="M2.75 19.5c.9-3.6 3.7-5.5 7.25-5.5 1.2 0 2.3.2 3.3.6M18 14v6M15 17h6"/>',
  bot: '<rect x="4.5" y="8.5" width="15" height="11" rx="3"/><path d="M12 8.5V5M9 13v1.25M15 13v1.25M2.5 13v2.5M21.5 13v2.5"/><circle cx="12" cy="4" r="1"/>',
  chat: '<path d="M12 4.25c-4.85 0-8.5 3.2-8.5 7.25 0 2.15 1 4 2.65 5.3L5.5 20l3.7-1.6c.9.2 1.8.35 2.8.35 4.85 0 8.5-3.2 8.5-7.25S16.85 4.25 12 4.25z"/>',
  channel: '<circle cx="12" cy="12" r="8.75"/><path d="M8.5 16L12 7.5l3.5 8.5M9.75 13.25h4.5"/>',
  bookmark: '<path d="M6.75 4.5h10.5v15L12 15.75 6.75 19.5z"/>',
  phone: '<path d="M7.2 4.25H4.75c-.6 0-1 .5-1 1C4.1 13.1 10.9 19.9 18.75 20.25c.5 0 1-.4 1-1V16.8l-4.1-1.6-1.9 1.9c-2.9-1.4-5.45-3.95-6.85-6.85l1.9-1.9z"/>',

  // Messages
  send: '<path d="M12 19V5.5M5.75 11.5L12 5.25l6.25 6.25"/>',
  attach: '<path d="M19.25 11.25l-7.6 7.6a4.6 4.6 0 0 1-6.5-6.5l7.9-7.9a3.05 3.05 0 0 1 4.3 4.3l-7.9 7.9a1.5 1.5 0 0 1-2.15-2.15l7.2-7.2"/>',
  mic: '<rect x="9" y="3.75" width="6" height="10.5" rx="3"/><path d="M5.5 11.5c0 3.6 2.9 6.25 6.5 6.25s6.5-2.65 6.5-6.25M12 17.75v2.75"/>',
  'mic-off': '<path d="M15 10.5V6.75a3 3 0 0 0-5.85-.95M9 9.25v2a3 3 0 0 0 4.6 2.55M5.5 11.5c0 3.6 2.9 6.25 6.5 6.25 1.5 0 2.9-.45 4-1.25M18.5 11.5c0 .85-.15 1.65-.45 2.4M12 17.75v2.75M4.5 4.5l15 15"/>',
  speaker: '<path d="M4 9.5v5h3.5L12 18.75V5.25L7.5 9.5zM15.25 9a4.25 4.25 0 0 1 0 6M17.75 6.5a7.75 7.75 0 0 1 0 11"/>',
  reply: '<path d="M9.5 6L4 11.25l5.5 5.25M4.5 11.25H13c4 0 6.75 2.25 7 6.75"/>',
  forward: '<path d="M14.5 6l5.5 5.25-5.5 5.25M19.5 11.25H11c-4 0-6.75 2.25-7 6.75"/>',
  copy: '<rect x="8.5" y="8.5" width="11.25" height="11.25" rx="2.5"/><path d="M15.5 8.5V6.75a2.5 2.5 0 0 0-2.5-2.5H6.75a2.5 2.5 0 0 0-2.5 2.5V13a2.5 2.5 0 0 0 2.5 2.5H8.5"/>',
  paste: '<path d="M8.5 5.25H6.25a1.5 1.5 0 0 0-1.5 1.5v12a1.5 1.5 0 0 0 1.5 1.5h11.5a1.5 1.5 0 0 0 1.5-1.5v-12a1.5 1.5 0 0 0-1.5-1.5H15.5"/><rect x="8.5" y="3.5" width="7" height="3.75" rx="1.25"/>',
  bin: '<path d="M4.5 6.75h15M9.25 6.75V4.5h5.5v2.25M6.5 6.75l.8 12.75h9.4l.8-12.75M10.25 10.5v5.5M13.75 10.5v5.5"/>',
  pin: '<path d="M9 4.25h6l-.75 6.25 3 3.25H6.75l3-3.25zM12 13.75V20"/>',
  unpin: '<path d="M9 4.25h6l-.75 6.25 3 3.25H6.75l3-3.25zM12 13.75V20M4 4l16 16"/>',
  clear: '<path d="M7.6 15.25L4.75 12.4a1.5 1.5 0 0 1 0-2.1l5.55-5.55a1.5 1.5 0 0 1 2.1 0l4.85 4.85a1.5 1.5 0 0 1 0 2.1L13.7 15.25zM7.5 7.55l6.95 6.95M4.5 19.25h15"/>',
  delivered: '<path d="M2.75 12.5l4 4 9-9M11.5 15.8l.7.7 9-9"/>',
  clock: '<circle cx="12" cy="12" r="8.25"/><path d="M12 7.5V12l3 2"/>',
  timer: '<circle cx="12" cy="13.25" r="7"/><path d="M12 9.5v3.75M9.75 3.5h4.5M18 6.5l1.25 1.25"/>',
  warning: '<path d="M12 4.25L21 19.5H3zM12 10v4.25M12 16.9v.1"/>',

  // Files and pictures
  file: '<path d="M6 3.75h7.5L18 8.25v12H6zM13.25 4v4.5H18"/>',
  image: '<rect x="3.75" y="4.75" width="16.5" height="14.5" rx="2.75"/><circle cx="8.75" cy="9.5" r="1.5"/><path d="M4 17l4.75-4.25 3.25 3 3.5-4 4.5 4.75"/>',
  camera: '<path d="M4 7.75h3.75L9.25 5.25h5.5l1.5 2.5H20v11.5H4z"/><circle cx="12" cy="13" r="3.25"/>',
  film: '<rect x="3.75" y="5.25" width="16.5" height="13.5" rx="2.75"/><path d="M10.25 9.25v5.5l4.5-2.75z"/>',
  download: '<path d="M12 4.5v10.75M7 10.75l5 5 5-5M5 19.5h14"/>',
  arrow: '<path d="M12 4.5v14M5.75 12.5L12 18.75l6.25-6.25"/>',
  upload: '<path d="M12 15.5V4.75M7 9.25l5-5 5 5M5 19.5h14"/>',
  share: '<circle cx="17" cy="6" r="2.5"/><circle cx="6.5" cy="12" r="2.5"/><circle cx="17" cy="18" r="2.5"/><path d="M8.7 10.75l6.1-3.5M8.7 13.25l6.1 3.5"/>',
  play: '<path d="M8 5.25v13.5L19 12z"/>',
  expand: '<path d="M9 4.5H4.5V9M15 4.5h4.5V9M9 19.5H4.5V15M15 19.5h4.5V15"/>',
  stop: '<rect x="7" y="7" width="10" height="10" rx="1.5"/>',
  circle: '<circle cx="12" cy="12" r="8.5"/><path d="M7.5 16.9c.7-2.2 2.4-3.4 4.5-3.4s3.8 1.2 4.5 3.4"/><circle cx="12" cy="9.5" r="2.25"/>',
  pause: '<path d="M8.5 5.5v13M15.5 5.5v13"/>',

  // Safety
  lock: '<rect x="5" y="10.5" width="14" height="9.5" rx="2.5"/><path d="M8.25 10.5V8a3.75 3.75 0 0 1 7.5 0v2.5M12 14.25v2"/>',
  unlock: '<rect x="5" y="10.5" width="14" height="9.5" rx="2.5"/><path d="M8.25 10.5V7.5a3.75 3.75 0 0 1 7.3-1.1M12 14.25v2"/>',
  shield: '<path d="M12 3.75l7.25 2.5v5.25c0 4.25-2.9 7.35-7.25 8.75-4.35-1.4-7.25-4.5-7.25-8.75V6.25z"/><path d="M8.75 12l2.35 2.35L15.5 9.9"/>',
  'shield-empty': '<path d="M12 3.75l7.25 2.5v5.25c0 4.25-2.9 7.35-7.25 8.75-4.35-1.4-7.25-4.5-7.25-8.75V6.25z"/>',
  key: '<circle cx="8" cy="15.5" r="3.75"/><path d="M10.7 12.8L19 4.5M15.5 8l2.75 2.75M13 10.5l1.5 1.5"/>',
  eye: '<path d="M2.75 12C4.9 8.1 8.15 6 12 6s7.1 2.1 9.25 6c-2.15 3.9-5.4 6-9.25 6s-7.1-2.1-9.25-6z"/><circle cx="12" cy="12" r="2.75"/>',
  block: '<circle cx="12" cy="12" r="8.5"/><path d="M6.2 6.2l11.6 11.6"/>',
  flame: '<path d="M12 20.5a6 6 0 0 0 6-6c0-4.25-4.25-5.5-4-11-3.5 1.25-5.4 4.25-5 7.75-1-.35-1.6-1.25-1.75-2.5C6.3 10.25 6 12.25 6 14.5a6 6 0 0 0 6 6z"/>',
  alarm: '<path d="M12 4.5a5.75 5.75 0 0 1 5.75 5.75V17H6.25v-6.75A5.75 5.75 0 0 1 12 4.5zM4 20h16M12 9v3.5"/>',

  // The device and the way out
  info: '<circle cx="12" cy="12" r="8.5"/><path d="M12 11.25v4.75M12 8v.1"/>',
  link: '<path d="M10.25 13.75a3.75 3.75 0 0 0 5.3 0l3.35-3.35a3.75 3.75 0 0 0-5.3-5.3L12.25 6.4M13.75 10.25a3.75 3.75 0 0 0-5.3 0L5.1 13.6a3.75 3.75 0 0 0 5.3 5.3l1.35-1.3"/>',
  qr: '<rect x="4" y="4" width="6" height="6" rx="1.25"/><rect x="14" y="4" width="6" height="6" rx="1.25"/><rect x="4" y="14" width="6" height="6" rx="1.25"/><path d="M14 14h2.5v2.5M20 14v3M14 20h2M19.5 20h.5"/>',
  scan: '<path d="M4 8.5V6a2 2 0 0 1 2-2h2.5M15.5 4H18a2 2 0 0 1 2 2v2.5M20 15.5V18a2 2 0 0 1-2 2h-2.5M8.5 20H6a2 2 0 0 1-2-2v-2.5M4.5 12h15"/>',
  relay: '<circle cx="12" cy="12" r="2.25"/><circle cx="4.75" cy="6" r="1.75"/><circle cx="19.25" cy="6" r="1.75"/><circle cx="4.75" cy="18" r="1.75"/><circle cx="19.25" cy="18" r="1.75"/><path d="M6.2 7.2l4 3.3M17.8 7.2l-4 3.3M6.2 16.8l4-3.3M17.8 16.8l-4-3.3"/>',
  wallet: '<path d="M18 7.5V5H6.25a2.25 2.25 0 0 0 0 4.5H20v10H6.25A2.25 2.25 0 0 1 4 17.25v-10M16 14.5v.1"/>',
  ticket: '<path d="M4 6.5h16v3.25a2.25 2.25 0 0 0 0 4.5v3.25H4v-3.25a2.25 2.25 0 0 0 0-4.5zM14 7v2M14 11v2M14 15v2"/>',
  at: '<circle cx="12" cy="12" r="3.5"/><path d="M15.5 8.5v4.75a2.4 2.4 0 0 0 4.75 0V12a8.25 8.25 0 1 0-3.5 6.75"/>',
  globe: '<circle cx="12" cy="12" r="8.5"/><path d="M3.75 12h16.5M12 3.5c2.4 2.3 3.5 5.1 3.5 8.5s-1.1 6.2-3.5 8.5c-2.4-2.3-3.5-5.1-3.5-8.5S9.6 5.8 12 3.5z"/>',
  refresh: '<path d="M19.5 5v4.5H15M4.5 19v-4.5H9M5.4 9.5a7.25 7.25 0 0 1 13-1.25l1.1 1.25M18.6 14.5a7.25 7.25 0 0 1-13 1.25l-1.1-1.25"/>',
  storage: '<ellipse cx="12" cy="6.5" rx="7.25" ry="2.75"/><path d="M4.75 6.5v11c0 1.5 3.25 2.75 7.25 2.75s7.25-1.25 7.25-2.75v-11M4.75 12c0 1.5 3.25 2.75 7.25 2.75s7.25-1.25 7.25-2.75"/>',
  device: '<rect x="6.5" y="3" width="11" height="18" rx="2.75"/><path d="M11 18h2"/>',
  bell: '<path d="M6.25 16.5V11a5.75 5.75 0 0 1 11.5 0v5.5l1.5 1.25H4.75zM10 20.25h4"/>',
  'bell-off': '<path d="M8.3 6.6A5.75 5.75 0 0 1 17.75 11v4M15.5 17.75H4.75l1.5-1.25V11c0-.6.1-1.2.25-1.75M10 20.25h4M4 4l16 16"/>',
  sound: '<path d="M4 9.5v5h3.25L12 18.75V5.25L7.25 9.5zM15.25 9a4.25 4.25 0 0 1 0 6M17.75 6.5a7.75 7.75 0 0 1 0 11"/>',
  muted: '<path d="M4 9.5v5h3.25L12 18.75V5.25L7.25 9.5zM15.5 9.75l4.5 4.5M20 9.75l-4.5 4.5"/>',
  sun: '<circle cx="12" cy="12" r="3.75"/><path d="M12 3v1.75M12 19.25V21M3 12h1.75M19.25 12H21M5.65 5.65L6.9 6.9M17.1 17.1l1.25 1.25M5.65 18.35L6.9 17.1M17.1 6.9l1.25-1.25"/>',
  moon: '<path d="M19.75 14.25A8.25 8.25 0 0 1 9.75 4.25a8.25 8.25 0 1 0 10 10z"/>',
  text: '<path d="M3.5 18L8.25 6h.5L13.5 18M5.25 14h6.5M15 18l2.9-7.5h.4L21 18M16.1 15.5h4"/>',
} as const

/** The product's own drawing: two who stay apart, and what passes between them. */
export const mark = '<svg class="mark" viewBox="0 0 64 64" aria-hidden="true"><path d="M17 16H47M17 48H47"/><path class="road" d="M42.5 25.5L21.5 38.5"/></svg>'

export type IconName = keyof typeof icons

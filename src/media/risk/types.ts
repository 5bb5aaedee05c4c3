/** Kinds of files that can harm whoever opens them, and what to call each. */
import { t } from '../../base/text.ts'

/**
 * A plain string is shown as it stands; an object names a text by its key, with `x` and `l` as the
 * values to fill in. In the table below `x` is mostly the extension with its dot and `l` the
 * system, program or language. The signatures in gate.ts use the same shape with values of their
 * own, such as `PE/.exe` and `Windows` for bytes that begin with `MZ`.
 */
export type TypeLabel = string | { key: string; x?: string; l?: string }

/**
 * Splits at any run of blanks or line breaks, so a list may wrap freely. The long lists open with
 * a line break, which makes the first piece an empty string, and the filter has to drop it:
 * fileRisk uses the empty string as the extension of a name without a dot, so if it stayed in the
 * danger set, every such file would be judged a danger. Entries must be in lower case and without
 * dots, because fileRisk lowers the name and looks up only what follows its last dot.
 */
const words = (text: string): string[] => text.split(/\s+/).filter(Boolean)

/** Programs, scripts, installers, shortcuts, disk images. */
export const FR_DANGER_EXT: ReadonlySet<string> = new Set(words(`
  exe dll scr msi com cpl pif bat cmd ps1 psm1 psc1 vbs vbe js jse wsf wsh hta reg lnk inf scf jar apk apks xapk app dmg pkg mpkg deb rpm
  appimage run sh bash zsh command scpt osascript gadget msc jnlp msp mst msu ocx sys drv vxd 386 msix msixbundle appx appxbundle
  application appref-ms sct wsc ws shb shs msh msh1 msh2 mshxml msh1xml msh2xml btm chm hlp settingcontent-ms diagcab diagcfg diagpkg url
  website xll wll xla ppa iqy slk xlm ksh csh tcsh fish dash ahk au3 desktop workflow action flatpakref snap ipa apkm xpi crx iso vhd vhdx
  vhdd`))

/** Documents with macros, libraries, rare archives, keys. */
export const FR_CAUTION_EXT: ReadonlySet<string> = new Set(words(`
  pdf docm dotm xlsm xltm xlam xlsb pptm potm ppam py pyw pyc pyo pyz pyzw rb pl pm php phtml phar lua tcl mjs cjs so dylib ko kext class war
  ear cab ace arj lzh lha z img rtf one onepkg onetoc2 pub accdb mdb mde accde swf mht mhtml crt cer der pfx p12 p7b p7c jks keystore psd1
  ps1xml cdxml terminal scptd library-ms appcontent-ms`))

/** Packages that are ZIP files inside. */
export const FR_ZIP_PKG_EXT: ReadonlySet<string> = new Set(words('apk jar xapk apks ipa apkm xpi crx appx appxbundle msix msixbundle war ear'))

/** What a name shows before its real extension to look harmless. */
export const FR_BENIGN_EXT: ReadonlySet<string> = new Set(words(`
  jpg jpeg png gif webp bmp tif tiff heic heif svg mp4 mov m4v webm mkv avi mp3 wav ogg oga m4a flac opus pdf doc docx txt rtf odt csv xls
  xlsx ppt pptx zip 7z rar tar gz json xml md html htm`))

/** A key, the extensions it names, and the system, program or language that stands beside them. */
const NAMED: readonly (readonly [key: string, extensions: string, l?: string])[] = [
  ['frt.winProgram', 'exe scr'], ['frt.installer', 'msi', 'Windows'], ['frt.installer', 'pkg mpkg', 'macOS'], ['frt.program', 'com'],
  ['frt.progShortcut', 'pif'], ['frt.script', 'bat cmd bash zsh'], ['frt.hta', 'hta'], ['frt.registry', 'reg'],
  ['frt.shortcut', 'lnk', 'Windows'], ['frt.shortcut', 'appref-ms', 'ClickOnce'], ['frt.setupScript', 'inf'], ['frt.app', 'app', 'macOS'],
  ['frt.app', 'ipa', 'iOS'], ['frt.app', 'pyz pyzw', 'Python'], ['frt.macDmg', 'dmg'], ['frt.pkg', 'deb rpm', 'Linux'],
  ['frt.pkg', 'onepkg', 'OneNote'], ['frt.pkg', 'scptd', 'AppleScript'], ['frt.executable', 'run'],
  ['frt.shellScript', 'sh ksh csh tcsh fish dash'], ['frt.gadget', 'gadget'], ['frt.console', 'msc', 'MMC'],
  ['frt.console', 'mshxml msh1xml msh2xml', 'PowerShell'], ['frt.macro', 'docm dotm', 'Word'], ['frt.macro', 'xlsm xltm', 'Excel'],
  ['frt.macro', 'pptm potm', 'PowerPoint'], ['frt.addin', 'xlam xla', 'Excel'], ['frt.addin', 'ppam ppa', 'PowerPoint'],
  ['frt.addin', 'xll', 'Excel-DLL'], ['frt.addin', 'wll', 'Word-DLL'], ['frt.xlsb', 'xlsb'], ['frt.patch', 'msp'], ['frt.mst', 'mst'],
  ['frt.winUpdate', 'msu'], ['frt.driverOf', 'sys', 'Windows'], ['frt.driverOf', 'vxd', 'VxD'], ['frt.driver', 'drv 386'],
  ['frt.appPkg', 'msix appx'], ['frt.appBundle', 'msixbundle appxbundle'], ['frt.scriptlet', 'sct'], ['frt.scrap', 'shb'],
  ['frt.langScript', 'msh msh1 msh2', 'PowerShell'], ['frt.langScript', 'py pyw', 'Python'], ['frt.langScript', 'rb', 'Ruby'],
  ['frt.langScript', 'pl', 'Perl'], ['frt.langScript', 'php phtml', 'PHP'], ['frt.langScript', 'lua', 'Lua'], ['frt.langScript', 'tcl', 'Tcl'],
  ['frt.batch', 'btm'], ['frt.chm', 'chm'], ['frt.help', 'hlp'], ['frt.diagCab', 'diagcab'], ['frt.diag', 'diagcfg diagpkg'],
  ['frt.urlLink', 'url'], ['frt.siteLink', 'website'], ['frt.webQuery', 'iqy'], ['frt.sylk', 'slk'], ['frt.xl4', 'xlm'],
  ['frt.launcher', 'desktop'], ['frt.browserExt', 'xpi', 'Firefox'], ['frt.browserExt', 'crx', 'Chrome'], ['frt.diskImg', 'iso img'],
  ['frt.vdisk', 'vhd vhdx vhdd'], ['frt.bytecode', 'pyc pyo', 'Python'], ['frt.module', 'pm', 'Perl'], ['frt.module', 'mjs cjs', 'JavaScript'],
  ['frt.module', 'cdxml', 'PowerShell'], ['frt.archive', 'phar', 'PHP'], ['frt.archive', 'cab', 'CAB'], ['frt.archive', 'ace', 'ACE'],
  ['frt.archive', 'arj', 'ARJ'], ['frt.archive', 'lzh', 'LZH'], ['frt.archive', 'lha', 'LHA'], ['frt.archive', 'z', 'Z'],
  ['frt.sharedLib', 'so'], ['frt.lib', 'dylib', 'macOS'], ['frt.lib', 'library-ms', 'Windows'], ['frt.kmod', 'ko'], ['frt.kext', 'kext'],
  ['frt.javaClass', 'class'], ['frt.docX', 'rtf', 'RTF'], ['frt.webArchive', 'mht mhtml'], ['frt.cert', 'crt cer der'],
  ['frt.certKey', 'pfx p12'], ['frt.certs', 'p7b p7c'], ['frt.keystore', 'jks keystore'],
  ['frt.psData', 'psd1'], ['frt.psFormat', 'ps1xml'], ['frt.terminal', 'terminal'], ['frt.appContent', 'appcontent-ms'],
]

/** Names that are the same in every language. */
const PROPER: Record<string, string> = {
  dll: 'Windows .dll', cpl: 'Windows .cpl', ps1: 'PowerShell (.ps1)', psm1: 'PowerShell (.psm1)', psc1: 'PowerShell (.psc1)',
  vbs: 'VBScript (.vbs)', vbe: 'VBScript (.vbe)', js: 'JavaScript (.js)', jse: 'JScript (.jse)', wsf: 'Windows Script (.wsf)',
  wsh: 'Windows Script Host (.wsh)', scf: '.scf', jar: 'Java JAR (.jar)', apk: 'Android APK (.apk)', apks: 'Android (.apks)',
  xapk: 'Android (.xapk)', appimage: 'Linux AppImage', command: 'macOS (.command)', scpt: 'AppleScript (.scpt)', osascript: 'AppleScript',
  jnlp: 'Java Web Start (.jnlp)', ocx: 'ActiveX/DLL (.ocx)', application: 'ClickOnce (.application)', wsc: 'Windows Script (.wsc)',
  ws: 'Windows Script (.ws)', shs: 'shell-scrap (.shs)', ahk: 'AutoHotkey (.ahk)', au3: 'AutoIt (.au3)', workflow: 'Automator (.workflow)',
  action: 'Automator (.action)', apkm: 'Android (.apkm)', war: 'Java WAR (.war)', ear: 'Java EAR (.ear)', one: 'OneNote (.one)',
  onetoc2: 'OneNote (.onetoc2)', pub: 'Publisher (.pub)', accdb: 'Access (.accdb)', mdb: 'Access (.mdb)', mde: 'Access (.mde)',
  accde: 'Access (.accde)', swf: 'Flash (.swf)',
}

/**
 * One lookup from extension to label. Each row of NAMED is spread over its extensions: `pkg mpkg`
 * with `macOS` gives two entries that share a key and differ in `x`, `.pkg` and `.mpkg`. The four
 * at the end don't fit that pattern, as their `x` is absent or is not the extension. Where an
 * extension comes twice, the later entry wins. The extension looked up is the sender's choice, and
 * a Map finds only what was put in, whereas a plain object would also answer to inherited names
 * such as `constructor`.
 */
const FR_TYPE_LABEL = new Map<string, TypeLabel>([
  ...Object.entries(PROPER),
  ...NAMED.flatMap(([key, extensions, l]) => words(extensions).map((ext): [string, TypeLabel] => [ext, { key, x: `.${ext}`, l }])),
  ['pdf', { key: 'frt.doc', l: 'PDF' }],
  ['settingcontent-ms', { key: 'frt.settingsShortcut', x: 'RCE' }],
  ['flatpakref', { key: 'frt.flatpak', l: 'Flatpak' }],
  ['snap', { key: 'frt.pkgN', l: 'Snap' }],
])

/**
 * The text is looked up at each call and not kept in the table, which holds keys only. gate.ts
 * calls this directly for labels found by signature; `%PDF` bytes and the extension `pdf` carry
 * the same key and `l`, so both read alike.
 */
export const frLabel = (v: TypeLabel): string => (typeof v === 'string' ? v : t(v.key, { x: v.x, l: v.l }))
/**
 * Takes the extension in lower case without its dot: `war` gives `Java WAR (.war)`. An unknown one
 * such as `txt` gives an empty string and not undefined, and fileRisk relies on that being falsy
 * to fall back to the bare extension with a dot before it.
 */
export const frExtLabel = (ext: string): string => {
  const label = FR_TYPE_LABEL.get(ext)
  return label === undefined ? '' : frLabel(label)
}

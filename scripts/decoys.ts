/**
 * The pages under /d/: small apps that somebody who has to hide Zelna puts on their home screen. Each is a page by itself, and
 * neither its files nor its address say what else lives here.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build, type Rolldown } from 'vite'
import { intlLang, LANGS } from '../src/base/text.ts'
import { inLanguage, textsApart } from './languages.ts'

export const DECOYS = {
  gate: { colour: '#0f766e' },
  bp: { colour: '#c22f43' },
  cycle: { colour: '#b03a80' },
} as const
export type DecoyName = keyof typeof DECOYS

const nameOf = (app: DecoyName, language: string): string => String(inLanguage(language, `set.disguise.${app}`))

/** With `files` from a build; from the sources without. */
export function decoyPage(app: DecoyName, files: { script: string; style: string; shared?: readonly string[] }): string {
  const { colour } = DECOYS[app]
  return `<!doctype html>
<html lang="ru" data-app="${app}">
<head>
  <meta charset="utf-8">
  <meta name="viewport" content="width=device-width, initial-scale=1, viewport-fit=cover">
  <meta name="robots" content="noindex, nofollow">
  <meta name="format-detection" content="telephone=no">
  <meta name="theme-color" content="${colour}">
  <meta name="apple-mobile-web-app-capable" content="yes">
  <meta name="mobile-web-app-capable" content="yes">
  <link rel="manifest" href="app.webmanifest">
  <link rel="icon" href="icon.svg" type="image/svg+xml">
  <link rel="apple-touch-icon" href="icon-180.png">
  <link rel="stylesheet" href="${files.style}">${(files.shared ?? []).map((file) => `\n  <link rel="modulepreload" href="${file}">`).join('')}
  <title>${nameOf(app, 'ru')}</title>
  <script type="module" src="${files.script}"></script>
</head>
<body></body>
</html>
`
}

/** Its scope takes in the whole site: what the code opens stays in the same window, without an address. */
export function decoyManifest(app: DecoyName, language: string): string {
  const { colour } = DECOYS[app]
  const name = nameOf(app, language)
  const icons = [192, 512].map((size) => ({ src: `icon-${size}.png`, sizes: `${size}x${size}`, type: 'image/png', purpose: 'any maskable' }))
  return JSON.stringify({
    id: `/d/${app}/`, name, short_name: name, lang: intlLang(language), start_url: `/d/${app}/`, scope: '/', display: 'standalone',
    theme_color: colour, background_color: colour, icons,
  })
}

export async function buildDecoys(out: string): Promise<void> {
  const sources = fileURLToPath(new URL('../src/decoys/', import.meta.url))
  const apps = Object.keys(DECOYS) as DecoyName[]
  const { output } = (await build({
    configFile: false,
    publicDir: false,
    logLevel: 'warn',
    plugins: [textsApart()],
    build: {
      target: 'es2022',
      outDir: join(out, 'd'),
      emptyOutDir: false,
      modulePreload: false,
      reportCompressedSize: false,
      rolldownOptions: {
        input: { style: join(sources, 'style.css'), ...Object.fromEntries(apps.map((app) => [app, join(sources, `${app}.ts`)])) },
        output: { entryFileNames: 'files/[name]-[hash].js', chunkFileNames: 'files/[name]-[hash].js', assetFileNames: 'files/[name]-[hash][extname]' },
      },
    },
  })) as Rolldown.RolldownOutput
  const named = (name: string) => output.find(({ fileName }) => fileName.startsWith(`files/${name}-`))!
  const fileOf = (name: string): string => `../${named(name).fileName}`
  /** The page names every file that it needs: so it loads at once, and a copy of it is whole. */
  const sharedBy = (app: string): string[] => (named(app) as Rolldown.OutputChunk).imports.map((file) => `../${file}`)
  for (const app of apps) {
    const folder = join(out, 'd', app)
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, 'index.html'), decoyPage(app, { script: fileOf(app), style: fileOf('style'), shared: sharedBy(app) }))
    writeFileSync(join(folder, 'app.webmanifest'), decoyManifest(app, 'ru'))
    for (const [code] of LANGS) if (code !== 'ru') writeFileSync(join(folder, `${code}.webmanifest`), decoyManifest(app, code))
  }
}

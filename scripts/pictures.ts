/**
 * The pictures of the picture code: `emoji/e001.svg` and so on, and `emoji/manifest.json`, which lists them. Whoever learnt a
 * code knows what its pictures show, and an id has to show that for ever: names are never moved, taken away or replaced.
 * Each can be told from all the others at the size of a fingertip.
 */
import { createRequire } from 'node:module'
import type { Plugin } from 'vite'

const SET = '@iconify-json/fluent-emoji-flat/icons.json'
/**
 * The place in this list is the id: baby-chick is e001, bear e002, bento-box e280. A name put in
 * or taken out in the middle would shift all ids after it, so new ones can only go at the end.
 * Line breaks count as spaces, and without the trim an empty name would stand at either end.
 */
export const PICTURES = `
baby-chick bear butterfly cactus camel coral cow-face crab crocodile dog-face dolphin dragon-face duck elephant
evergreen-tree flamingo four-leaf-clover fox frog giraffe hedgehog hibiscus honeybee horse-face jellyfish koala lady-beetle
lion maple-leaf monkey-face mushroom octopus owl palm-tree panda parrot peacock penguin pig-face potted-plant rabbit-face
raccoon rooster rose sauropod shark snail snake spider-web spiral-shell spouting-whale sunflower swan tropical-fish tulip
turtle unicorn zebra avocado banana birthday-cake bread broccoli candy carrot cheese-wedge cherries chocolate-bar coconut
cookie cooking croissant cup-with-straw cupcake doughnut ear-of-corn eggplant french-fries garlic grapes hamburger hot-dog
hot-pepper hot-beverage ice kiwi-fruit lemon lollipop lobster meat-on-bone pancakes pea-pod peach peanuts pear pineapple
pizza popcorn pretzel red-apple rice-ball salt soft-ice-cream strawberry sushi taco bubble-tea tropical-drink waffle
watermelon american-football artist-palette balloon baseball basketball bowling boxing-glove bullseye crystal-ball game-die
heart-suit ice-skate jack-o-lantern joystick kite magic-wand nazar-amulet nesting-dolls party-popper performing-arts piata
ping-pong pool-8-ball puzzle-piece soccer-ball tennis teddy-bear trophy video-game wrapped-gift yarn sports-medal diving-mask
abacus accordion axe backpack basket battery bell boomerang bow-and-arrow broom bubbles camera candle bathtub clapper-board
skis crown dna door dress drum envelope fire-extinguisher floppy-disk folding-hand-fan gem-stone glasses gloves castle
high-heeled-shoe hiking-boot jeans key ladder light-bulb lipstick locked magnet magnifying-glass-tilted-left maracas
megaphone microscope moai mobile-phone money-bag necktie newspaper optical-disk package paintbrush paperclip pencil pill
postbox purse pushpin radio red-paper-lantern rescue-workers-helmet ring roll-of-paper saxophone scarf scissors scroll shield
shopping-cart socks books syringe t-shirt telephone telescope television test-tube toothbrush triangular-ruler trumpet
umbrella violin watch water-pistol womans-hat wrench alarm-clock anchor automobile barber-pole beach-with-umbrella bicycle
brick cloud-with-rain comet compass crescent-moon cyclone droplet factory ferris-wheel fire flying-saucer fuel-pump
globe-showing-europe-africa helicopter high-voltage hourglass-done house locomotive motor-scooter parachute police-car-light
rainbow ring-buoy ringed-planet rocket sailboat snowflake star stop-sign sun tent thermometer tractor airplane trolleybus
vertical-traffic-light volcano water-wave wheel wood world-map circus-tent carousel-horse dango bucket snowman bento-box
`.trim().split(/\s+/)

/**
 * Goes out with the pictures as emoji/LICENSE.txt, since the licence asks that its notice come
 * with every copy.
 */
const LICENCE = `The pictures are from Fluent Emoji, under the MIT License.

Copyright (c) Microsoft Corporation.

Permission is hereby granted, free of charge, to any person obtaining a copy of this software and associated documentation files (the "Software"), to deal in the Software without restriction, including without limitation the rights to use, copy, modify, merge, publish, distribute, sublicense, and/or sell copies of the Software, and to permit persons to whom the Software is furnished to do so, subject to the following conditions:

The above copyright notice and this permission notice shall be included in all copies or substantial portions of the Software.

THE SOFTWARE IS PROVIDED "AS IS", WITHOUT WARRANTY OF ANY KIND, EXPRESS OR IMPLIED, INCLUDING BUT NOT LIMITED TO THE WARRANTIES OF MERCHANTABILITY, FITNESS FOR A PARTICULAR PURPOSE AND NONINFRINGEMENT. IN NO EVENT SHALL THE AUTHORS OR COPYRIGHT HOLDERS BE LIABLE FOR ANY CLAIM, DAMAGES OR OTHER LIABILITY, WHETHER IN AN ACTION OF CONTRACT, TORT OR OTHERWISE, ARISING FROM, OUT OF OR IN CONNECTION WITH THE SOFTWARE OR THE USE OR OTHER DEALINGS IN THE SOFTWARE.
`

/** Every file by its name below the page's address. */
export function pictureFiles(): Map<string, string> {
  // Finds the set as an installed package, seen from this file, and parses its JSON. This happens
  // only when the files are asked for, not when the module is imported.
  const { icons } = createRequire(import.meta.url)(SET) as { icons: Record<string, { body: string }> }
  // The names have no leading slash: the build takes them as paths in its output, and the
  // development server strips the slash before it looks here.
  const files = new Map([['emoji/LICENSE.txt', LICENCE]])
  const ids = PICTURES.map((name, at) => {
    // Positions count from zero and ids from one: 0 gives e001, 41 gives e042, 279 gives e280.
    const id = `e${String(at + 1).padStart(3, '0')}`
    // A new release of the set may drop or rename a drawing. Stopping here keeps an id from being
    // listed without its picture.
    if (!icons[name]) throw new Error(`the picture "${name}" is no longer in ${SET}`)
    // The set holds only what is inside a drawing, so the frame is added here, with the 32 units
    // that these drawings are made for.
    files.set(`emoji/${id}.svg`, `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 32 32">${icons[name].body}</svg>`)
    return { id }
  })
  // Setting an entry returns the map itself, now complete. The manifest reads
  // {"ids":[{"id":"e001"}, and so on, in the order of the list.
  return files.set('emoji/manifest.json', JSON.stringify({ ids }))
}

/** Beside the page when it is built, and from memory while it is worked on. */
export function pictures(): Plugin {
  return {
    name: 'zelna-pictures',
    // A method and not an arrow function, because the bundler hands over emitFile on this. A fixed
    // fileName keeps a hash out of the address, so a picture can be found from its id alone.
    generateBundle() {
      for (const [fileName, source] of pictureFiles()) this.emitFile({ type: 'asset', fileName, source })
    },
    configureServer({ middlewares }) {
      // Made once when the server starts, so a change to the list shows only after a restart. A
      // name missing from the set stops the start.
      const files = pictureFiles()
      middlewares.use((request, response, next) => {
        // The address /emoji/e001.svg becomes emoji/e001.svg. It must match exactly: with a query
        // behind it, the request goes on to the next handler.
        const file = files.get(request.url!.slice(1))
        if (file === undefined) return next()
        response.setHeader('Content-Type', request.url!.endsWith('.svg') ? 'image/svg+xml' : 'application/json')
        response.end(file)
      })
    },
  }
}

/** The build's product version, three numbers: relays hear them, and people read them under "About". */
export { version as CLIENT_VERSION } from '../../package.json'

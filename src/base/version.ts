/** The build's product version, "x.y.z": relays hear these three numbers, and people read them under "About". */
export const CLIENT_VERSION = '0.1.0'

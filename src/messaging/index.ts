/** From a typed text to a sealed frame and back: what other folders may call. */
export * from './door.ts'
export * from './payload/markers.ts'
export {
  noOwnerYet, plugHandlers, plugNeighbours, plugSurroundings,
  type CatalogueRow, type FileMarks, type Handlers, type MailStem, type Neighbours, type Surroundings,
} from './ports.ts'

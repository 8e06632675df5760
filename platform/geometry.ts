export interface Point {
  readonly x: number
  readonly y: number
}
export interface Size {
  readonly width: number
  readonly height: number
}
/** In points, from the top left. */
export interface Box extends Point, Size {}

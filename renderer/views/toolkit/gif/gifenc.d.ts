declare module 'gifenc' {
  export type Palette = number[][];

  export function quantize(rgba: Uint8ClampedArray, maxColors: number): Palette;
  /** One index into the palette for each pixel */
  export function applyPalette(rgba: Uint8ClampedArray, palette: Palette): Uint8Array;

  export interface FrameOptions {
    palette: Palette;
    /** In milliseconds */
    delay?: number;
    dispose?: number;
    /** 0 for ever, -1 once */
    repeat?: number;
    /** Without `auto`: this frame also describes the screen. */
    first?: boolean;
  }

  /** Without `auto` the caller writes the header and says which frame is the first. */
  export function GIFEncoder(options?: { auto?: boolean }): {
    writeHeader(): void;
    writeFrame(indices: Uint8Array, width: number, height: number, options: FrameOptions): void;
    finish(): void;
    bytes(): Uint8Array<ArrayBuffer>;
  };
}

declare module 'jimp-compact' {
  /** What is used of a package without types of its own. */
  export default class Jimp {
    static AUTO: number;
    constructor(width: number, height: number, colour: number);
    static read(path: string): Promise<Jimp>;
    readonly bitmap: { readonly width: number; readonly height: number; readonly data: Uint8Array };
    clone(): Jimp;
    hasAlpha(): boolean;
    resize(width: number, height: number): Jimp;
    crop(x: number, y: number, width: number, height: number): Jimp;
    rotate(degrees: number): Jimp;
    quality(percent: number): Jimp;
    writeAsync(path: string): Promise<Jimp>;
  }
}

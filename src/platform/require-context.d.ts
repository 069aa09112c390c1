declare namespace NodeJS {
  interface Require {
    /** The bundler's: all files of a folder, each run when it is first asked for. Takes nothing but literals. */
    context<Module>(
      folder: string,
      withSubfolders: boolean,
      files: RegExp,
    ): { keys(): string[]; (key: string): Module };
  }
}

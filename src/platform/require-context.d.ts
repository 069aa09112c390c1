declare namespace NodeJS {
  // biome-ignore lint/style/useConsistentTypeDefinitions: it adds to what Node declares
  interface Require {
    /** The bundler's: all files of a folder, each run when it is first asked for. Takes nothing but literals. */
    context<Module>(
      folder: string,
      withSubfolders: boolean,
      files: RegExp,
    ): { keys(): string[]; (key: string): Module };
  }
}

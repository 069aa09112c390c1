// Generated from the files in `texts/` before every start, test and build (scripts/texts/build.ts).
declare module '@/core/i18n/generated/start.json' {
  // The type is imported inline because an `import` at the top level would make this file a
  // module, and the declarations would no longer be ambient.
  const catalogue: import('./catalogue-lookup').Catalogue;
  export default catalogue;
}
declare module '@/core/i18n/generated/de.json' {
  // Inferred from the JSON itself, a block would be `string[]`, which doesn't fit the pair
  // `CatalogueBlock`.
  const catalogue: import('./catalogue-lookup').Catalogue;
  export default catalogue;
}
declare module '@/core/i18n/generated/en.json' {
  const catalogue: import('./catalogue-lookup').Catalogue;
  export default catalogue;
}
declare module '@/core/i18n/generated/fr.json' {
  const catalogue: import('./catalogue-lookup').Catalogue;
  export default catalogue;
}
declare module '@/core/i18n/generated/it.json' {
  const catalogue: import('./catalogue-lookup').Catalogue;
  export default catalogue;
}

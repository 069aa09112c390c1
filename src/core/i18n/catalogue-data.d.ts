// The catalogue is generated from the files in `texts/` before every start, test and build (scripts/texts/build.ts).
declare module '@/core/i18n/generated/catalogue.json' {
  const catalogue: import('./catalogue-lookup').Catalogue;
  export default catalogue;
}

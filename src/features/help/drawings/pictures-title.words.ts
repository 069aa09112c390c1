/**
 * Title of the picture guide by language, English for others.
 */
const titles: { readonly [language: string]: string } = {
  ru: 'В картинках',
  de: 'In Bildern',
  fr: 'En images',
  it: 'Per immagini',
};

export const picturesTitle = (language: string) => titles[language] ?? 'Picture guide';

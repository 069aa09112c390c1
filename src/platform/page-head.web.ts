/** For screen readers, translators and the tab, whose title may begin with a count of news. */
export function describePage(language: string, name: string): void {
  document.documentElement.lang = language;
  const news = /^\(\d+\) /.exec(document.title)?.[0] ?? '';
  document.title = news + name;
  // It names the icon that the app gets on a home screen.
  document.querySelector('link[rel=manifest]')?.setAttribute('href', `/${name}.webmanifest`);
}

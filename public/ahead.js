try {
  if (localStorage.getItem('rivu.had-profile')) {
    // Whoever was in the app itself here will be there again: its script comes beside that of the first page, and not after it.
    const { wholeApp } = document.currentScript.dataset;
    const link = Object.assign(document.createElement('link'), { rel: 'preload', as: 'script', href: wholeApp });
    document.head.append(link);
  } else if (!localStorage.getItem('rivu.was-here')) {
    // Where nobody has been, the first page needn't wait for what is stored.
    localStorage.setItem('rivu.was-here', '1');
    document.documentElement.dataset.firstVisit = '';
  }
} catch {
  // The app tells of a browser that keeps nothing.
}

// Whoever was in the app itself here will be there again: its script comes beside that of the first page, and not after it.
try {
  if (localStorage.getItem('rivu.had-profile')) {
    const { wholeApp } = document.currentScript.dataset;
    const link = Object.assign(document.createElement('link'), { rel: 'preload', as: 'script', href: wholeApp });
    document.head.append(link);
  }
} catch {
  // The app tells of a browser that keeps nothing.
}

// Where the app has never kept anything and can do so, its first page needn't wait for what is stored.
(async () => {
  const [databases] = await Promise.all([indexedDB.databases(), navigator.storage.getDirectory()]);
  if (!databases.length) document.documentElement.dataset.firstVisit = '';
})().catch(() => {});

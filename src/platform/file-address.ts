/**
 * The one text under which a file is known: each name in the address percent-encoded the same way, whoever wrote it.
 * Addresses of other kinds (picked media, a page's blobs) stay as they are.
 */
export function canonicalAddress(uri: string): string {
  if (!uri.startsWith('file:')) return uri;
  return `file:///${uri
    .replace(/^file:\/*/, '')
    .split('/')
    .map(part => encodeURIComponent(decodedName(part)))
    .join('/')}`;
}

/** The names on the way to a file or folder, as people read them. Refuses steps upwards. */
export function namesOf(uri: string): string[] {
  const names = canonicalAddress(uri)
    .replace(/^file:\/*/, '')
    .split('/')
    .filter(part => part !== '')
    .map(decodedName);
  if (names.some(name => name === '.' || name === '..' || name.includes('/'))) throw new Error('Invalid file address');
  return names;
}

/** The folder that holds this file or folder, ending with "/". */
export function folderOf(uri: string): string {
  return uri.replace(/[^/]*\/?$/, '');
}

function decodedName(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    return part;
  }
}

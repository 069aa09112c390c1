/**
 * Renders nothing in a browser, whatever props it is given.
 */
export function WebApplicationButton(_props: object): null {
  return null;
}

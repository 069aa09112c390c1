/** Reads the binary reply of a segment read. */
export async function readMediaV2Frame(
  _response: Response,
  _transferId: string,
  _indexes: readonly number[],
): Promise<object[]> {
  throw new Error('not built yet');
}

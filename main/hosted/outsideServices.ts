/**
 * The address of a vendor's service, or what takes its place in a developer's run: there, every
 * vendor has a path part of its own, because some of them share a path.
 */
export function outsideAddress(
  address: string,
  vendor: string,
  outsideBase: string | null,
): string {
  if (outsideBase === null) return address;
  const { pathname, search } = new URL(address);
  return `${outsideBase}/${vendor}${pathname}${search}`;
}

/**
 * The address of another company's service. In a development build, a local stand-in can replace
 * all of them. Each company then has its own path, because some of their paths are identical.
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

/**
 * Formats a byte count in the largest unit it fills: 1536 gives "1.5 KB", 1023 gives "1023 B".
 */
const UNITS = [
  { size: 1024 ** 3, name: "GB", decimals: 2 },
  { size: 1024 ** 2, name: "MB", decimals: 2 },
  { size: 1024, name: "KB", decimals: 1 },
] as const;

export function formatByteSize(bytes: number): string {
  // Takes the first match, so UNITS must run from largest to smallest.
  const unit = UNITS.find(({ size }) => bytes >= size);
  return unit ? `${(bytes / unit.size).toFixed(unit.decimals)} ${unit.name}` : `${bytes} B`;
}

/** Tells by their names which files usually hold secrets, so that their content is never sent. */

const SECRET_FILE_NAMES = [
  /^\.env(?:\..+)?$/,
  /^\.(?:npmrc|netrc|pgpass)$/,
  /^id_(?:rsa|dsa|ecdsa|ed25519)$/,
  /\.(?:pem|key|pfx|p12|keystore|jks|asc)$/,
  /credential|secret/,
];

export function isSecretFileName(path: string): boolean {
  const name = path.split(/[\\/]/).at(-1)?.toLowerCase() ?? "";
  return SECRET_FILE_NAMES.some((pattern) => pattern.test(name));
}

const SOURCE_CODE =
  /\.(?:[cm]?[jt]sx?|vue|svelte|py|rb|go|rs|java|kt|scala|swift|dart|cs|php|c|cc|cpp|h|hpp)$/i;

/** The same among an agent's changes, where source code such as `secretStore.ts` can be read. */
export function isSecretInChanges(path: string): boolean {
  return isSecretFileName(path) && !SOURCE_CODE.test(path);
}

/**
 * Tells by their names which files usually hold secrets. What is sent to a hosted model is judged
 * more strictly than what stays on this computer.
 */

const SECRET_BASENAME = new RegExp(
  `^(?:${[
    "\\.env(?:\\.[a-z0-9_.-]*)?",
    "id_(?:rsa|dsa|ecdsa|ed25519)",
    ".*\\.(?:pem|key|p12|pfx|jks|keystore)",
    "\\.(?:npmrc|pypirc|netrc|git-credentials)",
    "credentials\\.json",
    "service[-_]account[a-z0-9_-]*\\.json",
    "secrets?\\.(?:json|ya?ml|toml)",
  ].join("|")})$`,
  "is",
);
const SECRET_FOLDERS = [".ssh", ".aws", ".gnupg"];
const SSH_PUBLIC_FILES = ["known_hosts", "authorized_keys", "config"];
const ENV_TEMPLATE = /^\.env\.(?:example|sample|template|dist)$/i;

/**
 * Whether a file with this relative path usually holds a password or key. It stays out of a first
 * commit, and agents may not read it, so a harmless file must not count: the work would lack it.
 */
export function isSecretFile(path: string): boolean {
  const parts = path.split(/[\\/]/).filter((part) => part !== "");
  const written = parts.pop();
  if (written === undefined) return false;
  // Exceptions must match exactly, while secrets are also recognised when spelled with look-alike
  // letters.
  if (written.toLowerCase().endsWith(".pub") || isEnvTemplate(written)) return false;
  const inSshFolder = parts.some((folder) => folder.toLowerCase() === ".ssh");
  if (inSshFolder && SSH_PUBLIC_FILES.includes(written.toLowerCase())) return false;

  const name = foldAsGuard(written);
  const folders = parts.map((folder) => foldAsGuard(folder).toLowerCase());
  if (SECRET_BASENAME.test(name)) return true;
  if (folders.some(isSecretFolder)) return true;
  const place = `${folders.at(-1)}/${name.toLowerCase()}`;
  return place === ".kube/config" || place === ".docker/config.json";
}

/** Whether a folder with this name usually holds nothing but passwords and keys. */
export function isSecretFolder(name: string): boolean {
  return SECRET_FOLDERS.includes(foldAsGuard(name).toLowerCase());
}

/** Whether a file with this name shows which settings belong into `.env`, without their values. */
export function isEnvTemplate(name: string): boolean {
  return ENV_TEMPLATE.test(name);
}

/** Replaces the four letters that some case-insensitive comparisons treat as ASCII letters. */
function foldAsGuard(name: string): string {
  return name
    .replaceAll("\u212a", "k")
    .replaceAll("\u017f", "s")
    .replaceAll(/[\u0130\u0131]/g, "i");
}

const ALSO_NEVER_SENT = /^\.env\.|^\.pgpass$|\.asc$|credential|secret/;

/**
 * Whether a file is never sent to a hosted model. These are all of the above, and names that only
 * may stand for a secret: a model does without a harmless file, but nobody gets a secret back.
 */
export function isSecretFileName(path: string): boolean {
  const name = path.split(/[\\/]/).at(-1)?.toLowerCase() ?? "";
  return isSecretFile(path) || ALSO_NEVER_SENT.test(name);
}

const SOURCE_CODE =
  /\.(?:[cm]?[jt]sx?|vue|svelte|py|rb|go|rs|java|kt|scala|swift|dart|cs|php|c|cc|cpp|h|hpp)$/i;

/** The same among an agent's changes, where source code such as `secretStore.ts` can be read. */
export function isSecretInChanges(path: string): boolean {
  return isSecretFileName(path) && !SOURCE_CODE.test(path);
}

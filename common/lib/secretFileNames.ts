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
  if (SECRET_BASENAME.test(name) || parts.some(isSecretFolder)) return true;
  const place = foldAsGuard(`${parts.at(-1)}/${name}`).toLowerCase();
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

const LOOK_ALIKES: Readonly<Record<string, string>> = {
  "\u212a": "k",
  "\u017f": "s",
  "\u0130": "i",
  "\u0131": "i",
};

/** Replaces the four letters that some case-insensitive comparisons treat as ASCII letters. */
function foldAsGuard(name: string): string {
  return name.replace(/[\u212a\u017f\u0130\u0131]/g, (letter) => LOOK_ALIKES[letter] ?? letter);
}

const ALSO_NEVER_SENT = new RegExp(
  [
    "credential|secret|kubeconfig|htpasswd|-firebase-adminsdk-",
    "^\\.env(?:rc|[^a-z]|$)|\\.env$",
    "\\.tfstate(?:\\.|$)|\\.tfvars(?:\\.json)?$",
    "\\.(?:asc|kdbx?|ppk|ovpn)$",
    // A key of SSH can have any name, but `id_cards.pdf` is none.
    "^id_[^.]+$",
    "^(?:key(?:store)?\\.properties|passwords?\\.(?:txt|csv)|.*accesskeys\\.csv)$",
    "^(?:\\.(?:pgpass|my\\.cnf|dockercfg|s3cfg|terraformrc|vault[-_](?:token|pass))|_netrc)$",
    // What was typed into a shell or a database
    "^(?:\\..*|fish_)history$|^consolehost_history\\.txt$",
  ].join("|"),
);
/** The sign-in of a tool, but not what a page says about signing in, as in `locales/en/auth.json`. */
const SIGN_IN =
  /^(?!(?:.*[\\/])?(?:locales?|i18n|lang|translations?|messages)[\\/])(?:.*[\\/])?auth\.json$/i;
/** Source code in which a program keeps its own passwords. */
const SETTINGS_IN_CODE = /^(?:wp-config(?!-sample).*\.php|localsettings\.php|local_settings\.py)$/;
const BACKUP_ENDING = /(?:~|\.(?:bak|backup|old|orig|save|sw[a-p]|\d+))+$/i;

/**
 * Whether a file is never sent to a hosted model. These are all of the above, and names that only
 * may stand for a secret: a model does without a harmless file, but nobody gets a secret back.
 */
export function isSecretFileName(path: string): boolean {
  return [path, path.replace(BACKUP_ENDING, "")].some((written) => {
    const name = nameOf(written);
    const isKnown = ALSO_NEVER_SENT.test(name) || SETTINGS_IN_CODE.test(name);
    return isKnown || isSecretFile(written) || SIGN_IN.test(written);
  });
}

const SOURCE_CODE =
  /\.(?:[cm]?[jt]sx?|vue|svelte|py|rb|go|rs|java|kt|scala|swift|dart|cs|php|c|cc|cpp|h|hpp)$/;

/** The same among an agent's changes, where source code such as `secretStore.ts` can be read. */
export function isSecretInChanges(path: string): boolean {
  const name = nameOf(path);
  return isSecretFileName(path) && (!SOURCE_CODE.test(name) || SETTINGS_IN_CODE.test(name));
}

function nameOf(path: string): string {
  return path.split(/[\\/]/).at(-1)?.toLowerCase() ?? "";
}

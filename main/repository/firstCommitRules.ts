/**
 * What a first commit leaves out. It is copied into every agent's isolated copy and stays in the
 * history, so files that usually hold passwords or keys must never be in it. The companion program
 * refuses to read the same files.
 */

/** Without a final slash, so that links to such folders are left out too. */
const LEFT_OUT_DEPENDENCIES = ["node_modules", ".venv", "venv", "__pycache__"] as const;

/** The same as an ignore list for git. */
export const EXCLUDED_DEPENDENCIES = `${LEFT_OUT_DEPENDENCIES.join("\n")}\n`;

const SECRET_NAMES = [
  ".env",
  ".env.*",
  "id_rsa",
  "id_dsa",
  "id_ecdsa",
  "id_ed25519",
  "*.pem",
  "*.key",
  "*.p12",
  "*.pfx",
  "*.jks",
  "*.keystore",
  ".npmrc",
  ".pypirc",
  ".netrc",
  ".git-credentials",
  "credentials.json",
  "service-account*.json",
  "service_account*.json",
  "secret.json",
  "secrets.json",
  "secret.yaml",
  "secrets.yaml",
  "secret.yml",
  "secrets.yml",
  "secret.toml",
  "secrets.toml",
] as const;

/**
 * `.kube` and `.docker` often contain build files too, so only their credential files are listed.
 */
const SECRET_PATHS = [
  "**/.ssh/**",
  "**/.aws/**",
  "**/.gnupg/**",
  "**/.kube/config",
  "**/.docker/config.json",
] as const;

/** Harmless files that the patterns above would match: templates and public keys. */
const SECRET_KEPT = [
  ".env.example",
  ".env.sample",
  ".env.template",
  ".env.dist",
  "**/.ssh/known_hosts",
  "**/.ssh/authorized_keys",
  "**/.ssh/config",
  "**/.ssh/*.pub",
] as const;

/** Patterns with which git finds all candidates, at any depth and in any letter case. */
export const SECRET_PATHSPECS: readonly string[] = [
  ...SECRET_NAMES.map((name) => `:(glob,icase)**/${name}`),
  ...SECRET_PATHS.map((path) => `:(glob,icase)${path}`),
];

/** A file with this line already has the whole block. */
export const EXCLUDE_MARKER = "# Added by Ostrand";

/** For the repository's own ignore list in `.git`. No file among the operator's is changed. */
export const EXCLUDE_BLOCK = [
  "",
  `${EXCLUDE_MARKER} ("Make this a repository"): dependency folders are rebuilt`,
  "# from the project's own files, and files that usually hold passwords or keys",
  "# stay out of git's history.",
  ...LEFT_OUT_DEPENDENCIES,
  ...SECRET_NAMES,
  ...SECRET_PATHS,
  ...SECRET_KEPT.map((pattern) => `!${pattern}`),
  "",
].join("\n");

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

/** Whether a file with this relative path usually holds a password or key. */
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

const DEPENDENCY_FOLDER_NAMES: readonly string[] = LEFT_OUT_DEPENDENCIES;

/** The dependency folder that contains a file, or null. */
export function dependencyFolderOf(path: string): string | null {
  const parts = path.split("/");
  const index = parts.findIndex((part) => DEPENDENCY_FOLDER_NAMES.includes(part.toLowerCase()));
  return index === -1 || index === parts.length - 1 ? null : parts.slice(0, index + 1).join("/");
}

/**
 * What a first commit leaves out, as patterns for git. It is copied into every agent's isolated copy
 * and stays in the history, so files that usually hold passwords or keys must never be in it.
 */

/** Without a final slash, so that links to such folders are left out too. */
const LEFT_OUT_DEPENDENCIES = ["node_modules", ".venv", "venv", "__pycache__"] as const;

/** The same as an ignore list for git. */
export const EXCLUDED_DEPENDENCIES = `${LEFT_OUT_DEPENDENCIES.join("\n")}\n`;

/** These and the next two lists say the same as `isSecretFile`. */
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

/** What Python keeps in a virtual environment. Anything else there may be work. */
export const ENVIRONMENT_PARTS: readonly string[] = [
  ...["pyvenv.cfg", "CACHEDIR.TAG", "bin", "etc", "include", "lib", "lib64", "man", "share", "tmp"],
  ...["Scripts", "Include", "Lib"],
];

/** Ignores these parts of a virtual environment, whose name can be anything. */
export function excludingEnvironment(folder: string): string {
  return ENVIRONMENT_PARTS.map((part) => `${startOfPattern(folder)}${part}\n`).join("");
}

export function excludingFolder(folder: string): string {
  return `${startOfPattern(folder)}\n`;
}

function startOfPattern(folder: string): string {
  return `/${folder.replace(/[\\*?[]/g, "\\$&").replaceAll("\n", "?")}/`;
}

const DEPENDENCY_FOLDER_NAMES: readonly string[] = LEFT_OUT_DEPENDENCIES;

/** The dependency folder that contains a file, or null. */
export function dependencyFolderOf(path: string): string | null {
  const parts = path.split("/");
  const index = parts.findIndex((part) => DEPENDENCY_FOLDER_NAMES.includes(part.toLowerCase()));
  return index === -1 || index === parts.length - 1 ? null : parts.slice(0, index + 1).join("/");
}

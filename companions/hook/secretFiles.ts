import { isSecretFile } from "../../common/lib/secretFileNames.js";

/** Where tools keep their sign-ins. These files lie in the home folder, not in repositories. */
const SIGN_INS =
  /(?:^|[\\/])(?:\.pgpass|\.claude[\\/]\.credentials\.json|\.codex[\\/]auth\.json|\.kimi-code[\\/]credentials[\\/].+|\.config[\\/]gh[\\/]hosts\.yml)$/i;

/** Whether a file with this path usually holds a password or key. */
export function isSecret(path: string): boolean {
  return isSecretFile(path) || SIGN_INS.test(path);
}

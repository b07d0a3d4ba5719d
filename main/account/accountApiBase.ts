import { join } from "node:path";
import { DEFAULT_API_BASE } from "../../common/product.js";
import { privateOrigin } from "../platform/parseUrl.js";
import { sha256 } from "../platform/sha256.js";

/**
 * The origin of the hosted service, the only one that receives the operator's credentials. Only a
 * development build can use another one, and anything but a plain origin is ignored.
 */
export function getApiBase(isPackaged: boolean, environment = process.env): string {
  const configured = environment.CORVANE_API_BASE?.trim().replace(/\/+$/, "");
  return resolveAccountApiBase(isPackaged, configured ?? "");
}

function resolveAccountApiBase(isPackaged: boolean, configured: string): string {
  return (isPackaged ? undefined : privateOrigin(configured)) ?? DEFAULT_API_BASE;
}

/**
 * Each service has its own credentials folder. Otherwise another service would be sent the real
 * session, and its refusal would end it.
 */
export function credentialFolder(dataFolder: string, apiBase: string): string {
  if (apiBase === DEFAULT_API_BASE) return dataFolder;
  return join(dataFolder, `account-${sha256(apiBase).slice(0, 12)}`);
}

import { DEFAULT_API_BASE, GOOGLE_CLIENT_ID, MICROSOFT_CLIENT_ID } from "../../common/product.js";

/** Values set when the web workspace is built. The build passes only these three. */
const apiBase: string | undefined = import.meta.env.CORVANE_API_BASE;
const microsoft: string | undefined = import.meta.env.CORVANE_MICROSOFT_CLIENT_ID;
const google: string | undefined = import.meta.env.CORVANE_GOOGLE_CLIENT_ID;

export const webApiBase = (apiBase?.trim() || DEFAULT_API_BASE).replace(/\/+$/, "");
export const microsoftClientId = microsoft?.trim() || MICROSOFT_CLIENT_ID;
export const googleClientId = google?.trim() || GOOGLE_CLIENT_ID;

import { DEFAULT_API_BASE, GOOGLE_CLIENT_ID, MICROSOFT_CLIENT_ID } from "../../common/product.js";

/** What the maker fills in when he builds the web workspace. The builder puts in these three alone. */
const apiBase: string | undefined = import.meta.env.CORVANE_API_BASE;
const microsoft: string | undefined = import.meta.env.CORVANE_MICROSOFT_CLIENT_ID;
const google: string | undefined = import.meta.env.CORVANE_GOOGLE_CLIENT_ID;

export const webApiBase = (apiBase?.trim() || DEFAULT_API_BASE).replace(/\/+$/, "");
export const microsoftClientId = microsoft?.trim() || MICROSOFT_CLIENT_ID;
export const googleClientId = google?.trim() || GOOGLE_CLIENT_ID;

/** The page to which a Microsoft sign-in comes back. It passes the answer on and closes. */
import { broadcastResponseToMainFrame } from "@azure/msal-browser/redirect-bridge";

void broadcastResponseToMainFrame();

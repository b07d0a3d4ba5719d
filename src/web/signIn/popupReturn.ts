/** The page that a Microsoft sign-in returns to. It passes the answer on to the app and closes. */
import { broadcastResponseToMainFrame } from "@azure/msal-browser/redirect-bridge";

void broadcastResponseToMainFrame();

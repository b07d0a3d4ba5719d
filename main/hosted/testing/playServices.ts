/**
 * The hosted service and all vendors for a try by hand. It stays on one port, since a session belongs
 * to its origin:
 *
 *     npx tsx main/hosted/testing/playServices.ts
 */
import { OWN_CONFIRMATION, startAccountService } from "../../account/testing/accountService.js";
import { playHosted } from "./hostedService.js";
import { playRoadmaps } from "./roadmapService.js";
import { playTeams } from "./teamService.js";

const service = await startAccountService(8790);
playRoadmaps(playHosted(service));
playTeams(service);
const { origin } = service;
// The page for browsers has an address of its own, which must be allowed to read the answers.
service.pageOrigin = "http://localhost:6174";
console.log(
  `Start the application with:   CORVANE_API_BASE=${origin} CORVANE_OUTSIDE_BASE=${origin} OSTRAND_MIXPANEL_TOKEN=try npm start`,
);
console.log(`Serve the page for browsers with: CORVANE_API_BASE=${origin} npm run web`);
console.log(`Any e-mail address signs in there, with the password "${service.password}".`);
console.log(`Confirm a sign-in by opening: ${origin}${OWN_CONFIRMATION}`);

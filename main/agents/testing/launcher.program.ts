import { launchConfiguredAgent } from "../agentLaunch.js";

/** Opens one agent like the console, and keeps running until it is killed. */
const [request = "{}", consentStoreFolder = ""] = process.argv.slice(2);
process.env.CONSOLE = String(process.pid);
const result = await launchConfiguredAgent(JSON.parse(request), consentStoreFolder);
process.stdout.write(JSON.stringify(result));
setInterval(() => {}, 1000);

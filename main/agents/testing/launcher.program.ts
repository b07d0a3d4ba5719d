import { launchConfiguredAgent } from "../agentLaunch.js";

/** A console that opens one agent and then lives on until it is killed. */
const [request = "{}", consentStoreFolder = ""] = process.argv.slice(2);
process.env.CONSOLE = String(process.pid);
const result = await launchConfiguredAgent(JSON.parse(request), consentStoreFolder);
process.stdout.write(JSON.stringify(result));
setInterval(() => {}, 1000);

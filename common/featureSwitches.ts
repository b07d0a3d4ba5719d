/**
 * Features that this version doesn't offer. Their channels answer that they are off, and the page
 * shows no control for them.
 */
export const SIGNED_ACCEPTANCE_ENABLED: boolean = false;
export const ORCHESTRATION_PLANS_ENABLED: boolean = false;
export const ARBITRATOR_FLOWS_ENABLED: boolean = false;
/** Posting to a connected Slack channel. */
export const SLACK_CONNECTOR_ENABLED: boolean = false;
/** Signing in through a second identity provider. */
export const SUPABASE_SIGNIN_ENABLED: boolean = false;
/** The page in an ordinary browser shows an empty board in place of an error. */
export const BROWSER_PREVIEW_ENABLED: boolean = false;
/** Letting a model plan a new task. */
export const HOSTED_PLANNING_ENABLED: boolean = false;

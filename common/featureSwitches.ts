/**
 * Features that this version doesn't offer. Their channels answer that the feature is off, and the
 * page shows no controls for it.
 */
export const SIGNED_ACCEPTANCE_ENABLED: boolean = false;
export const ORCHESTRATION_PLANS_ENABLED: boolean = false;
export const ARBITRATOR_FLOWS_ENABLED: boolean = false;
/** Posting to a connected Slack channel. */
export const SLACK_CONNECTOR_ENABLED: boolean = false;
/** Signing in through a second identity provider. */
export const SUPABASE_SIGNIN_ENABLED: boolean = false;
/** In an ordinary browser, show an empty board instead of an error. */
export const BROWSER_PREVIEW_ENABLED: boolean = false;
/** Letting a model plan a new task. */
export const HOSTED_PLANNING_ENABLED: boolean = false;

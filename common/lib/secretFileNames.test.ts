import { expect, test } from "vitest";
import { isSecretFile, isSecretFileName, isSecretInChanges } from "./secretFileNames.js";

/** Usually secret, but a first commit and an agent's work may need a file with such a name. */
const NEVER_SENT = [
  ..."prod.env .envrc .env_prod .env~ terraform.tfstate terraform.tfstate.17.backup".split(" "),
  ..."prod.tfvars kubeconfig-prod .htpasswd id_shop id_rsa.old team.kdbx .codex/auth.json".split(
    " ",
  ),
  ..."keystore.properties shop-firebase-adminsdk-a1b2.json wp/wp-config.php".split(" "),
  ..."wp-config.php.bak .zsh_history aws-credentials.csv".split(" "),
];

test.each([
  [isSecretFileName, ["a/.env.local", "ID_RSA", ...NEVER_SENT]],
  [isSecretInChanges, ["a/.env", "credentials.json", ...NEVER_SENT]],
  // What no first commit may hold isn't sent either.
  [isSecretInChanges, [".docker/config.json", ".pypirc", "a/.aws/sso"]],
])("%o finds secrets by the names of their files", (isSecret, names) => {
  expect(names.filter((name) => !isSecret(name))).toEqual([]);
});

test.each([
  [isSecretFile, [...NEVER_SENT, ".env.example"]],
  [isSecretFileName, ["env.ts", "id_rsa.pub", "id_cards.pdf", "main.tf", "price_history.csv"]],
  [isSecretInChanges, ["secretStore.ts", "credentials.py", "prod.env.js", ".docker/Dockerfile"]],
  [isSecretInChanges, ["public/locales/en/auth.json", "src/i18n/de/auth.json"]],
])("%o leaves other files", (isSecret, names) => {
  expect(names.filter((name) => isSecret(name))).toEqual([]);
});

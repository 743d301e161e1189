import type { ReactNode } from "react";
import { settings } from "../../../platform/settings";
import { CLOUD_PROVIDERS, type CredentialProvider } from "../../../stores/cloudProviders";
import type { CredentialValues } from "../connection/useDamCredentialForm";

export interface CredentialFieldTexts {
  type?: "url" | "password";
  label: string;
  placeholder: string;
}

/** In the order of the form. */
type Fields<Name extends string> = Record<Name, CredentialFieldTexts>;

interface CredentialTexts<Name extends string> {
  /** The form in the console's right column. */
  console: {
    heading: string;
    /** The text around the link to the page on which an administrator makes the credentials. */
    instructions: [before: string, link: string, after: string];
    note?: string;
    submitLabel: string;
    fields: Fields<Name>;
  };
  /** The dialog in a meeting. */
  meeting: { steps: readonly ReactNode[]; linkLabel: string; fields: Fields<Name> };
}

export const credentialTitle = (damType: CredentialProvider) =>
  `Connect to ${CLOUD_PROVIDERS[damType].label}`;

/** What the presenter reads where a provider asks for pasted credentials. */
export const CREDENTIAL_TEXTS: {
  [Provider in CredentialProvider]: CredentialTexts<Extract<keyof CredentialValues[Provider], string>>;
} = {
  iconik: {
    console: {
      heading: "Create new application",
      instructions: [
        "Sign into Iconik as an administrator and create a ",
        "New Application",
        " (under Admin → Settings → Application Tokens).",
      ],
      note: "Create the token and paste the info below",
      submitLabel: "Connect Iconik account",
      fields: {
        appId: { label: "Paste the app ID", placeholder: "Paste your app ID here" },
        authToken: {
          type: "password",
          label: "Paste the auth token",
          placeholder: "Paste your auth token here",
        },
      },
    },
    meeting: {
      steps: [
        "Sign in to Iconik as an administrator",
        <>
          Go to <strong>Admin</strong> → <strong>Settings</strong> → <strong>Application Tokens</strong>
        </>,
        <>
          Click <strong>+ New Application</strong>, name it <strong>Quorvane</strong>, and select yourself as
          user
        </>,
        <>
          Create the token, copy the <strong>app ID</strong> and <strong>token</strong>, and paste below
        </>,
      ],
      linkLabel: "Open Iconik Application Tokens",
      fields: {
        appId: { label: "App ID", placeholder: "Paste your app ID" },
        authToken: { type: "password", label: "Auth token", placeholder: "Paste your auth token" },
      },
    },
  },
  flowpt: {
    console: {
      heading: "Create integration key",
      instructions: [
        "Sign into Flow Production Tracking as an administrator and go to ",
        "Add Script",
        " (under Admin → Scripts → Add Script).",
      ],
      submitLabel: "Connect Flow Production Tracking account",
      fields: {
        siteUrl: { type: "url", label: "Site URL", placeholder: settings.flowPtExampleUrl },
        scriptName: { label: "Script name", placeholder: "Paste your script name here" },
        scriptKey: {
          type: "password",
          label: "Application key",
          placeholder: "Paste your application key here",
        },
      },
    },
    meeting: {
      steps: [
        "Sign in to Flow Production Tracking as an administrator",
        <>
          Go to <strong>Admin</strong> → <strong>Scripts</strong> → <strong>Add Script</strong>
        </>,
        <>
          Copy the <strong>Script Name</strong> and <strong>Application Key</strong>, and paste below
        </>,
      ],
      linkLabel: "Open Flow Production Tracking",
      fields: {
        siteUrl: { type: "url", label: "Site URL", placeholder: settings.flowPtExampleUrl },
        scriptName: { label: "Script Name", placeholder: "Paste your script name" },
        scriptKey: { type: "password", label: "Application Key", placeholder: "Paste your application key" },
      },
    },
  },
};

const env = import.meta.env;

/** Fixed when the page is built. An empty one switches its feature off: nothing is sent, no link is shown. */
export const settings = {
  crashReportDsn: (env.VITE_CRASH_REPORT_DSN ?? "") as string,
  analyticsToken: (env.VITE_ANALYTICS_TOKEN ?? "") as string,
  /** Named in each analytics event. */
  analyticsEnv: (env.VITE_ANALYTICS_ENV?.trim() || "development") as string,
  privacyPolicyUrl: (env.VITE_PRIVACY_POLICY_URL ?? "") as string,
  termsOfUseUrl: (env.VITE_TERMS_OF_USE_URL ?? "") as string,
  supportPageUrl: (env.VITE_SUPPORT_PAGE_URL ?? "") as string,
  /** The chat vendor's widget script, and the key that it is loaded with. */
  supportWidgetUrl: (env.VITE_SUPPORT_WIDGET_URL ?? "") as string,
  supportWidgetKey: (env.VITE_SUPPORT_WIDGET_KEY ?? "") as string,
  helpCentreRequestUrl: (env.VITE_HELP_CENTRE_REQUEST_URL ?? "") as string,
  /** Opens the desktop app. Follows the name that the app was packaged with. */
  desktopScheme: (env.VITE_DESKTOP_SCHEME || "tessavon-quorvane") as string,
  downloadSectionUrl: (env.VITE_DOWNLOAD_SECTION_URL ?? "") as string,
  /** Where 3D scenes are loaded from. */
  sceneServiceUrl: (env.VITE_SCENE_SERVICE_URL ?? "") as string,
  drmHelpUrl: (env.VITE_DRM_HELP_URL || "/support/digital-rights-management") as string,
  /** Where an administrator makes the credentials of a cloud storage service. Empty: the service redirects there. */
  iconikTokensUrl: (env.VITE_ICONIK_TOKENS_URL ?? "") as string,
  flowPtSiteUrl: (env.VITE_FLOWPT_SITE_URL ?? "") as string,
  flowPtExampleUrl: (env.VITE_FLOWPT_EXAMPLE_URL || "https://studio.example.com") as string,
  /** The Google Cloud project of the Meet add-on; Meet refuses a session with any other number. */
  meetCloudProjectNumber: (env.VITE_MEET_CLOUD_PROJECT_NUMBER ?? "") as string,
  /** Unlocks the bitrate of screenshares for testers. */
  bitratePassPhrase: (env.VITE_BITRATE_PASS_PHRASE ?? "") as string,
  /** JSON: each passcode with the list of features that it unlocks. */
  advancedModePasscodes: (env.VITE_ADVANCED_MODE_PASSCODES ?? "{}") as string,
  /** Used when the service lists no STUN server. */
  publicStunUrl: (env.VITE_PUBLIC_STUN_URL ?? "") as string,
  /** The TURN relay of development hosts. */
  devTurnHost: (env.VITE_DEV_TURN_HOST ?? "") as string,
  devTurnUsername: (env.VITE_DEV_TURN_USERNAME ?? "") as string,
  devTurnPassword: (env.VITE_DEV_TURN_PASSWORD ?? "") as string,
  /** Separated by commas. */
  devTunnelDomains: (env.VITE_DEV_TUNNEL_DOMAINS ?? "") as string,
};

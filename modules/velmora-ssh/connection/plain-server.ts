/** What a saved host may have, and what other servers that the engine logs in to never have. */
export const plainServer = {
  otpEnabled: false,
  otpSecret: null,
  otpPrompt: null,
  proxyType: null,
  proxyAddress: null,
  proxyPort: 0,
  proxyUsername: null,
  proxyPassword: null,
} as const;

/** Tokens that tell by their first letters what they are, also when their end is missing. */
export const knownTokens = new RegExp(
  `(?<![A-Za-z0-9])(?:${[
    // AWS, GitHub, GitLab, Slack, Stripe
    `A(?:KIA|SIA)[A-Z0-9]{12,}`,
    String.raw`gh[opsur]_\w{12,}|github_pat_\w{12,}`,
    String.raw`gl(?:pat|agent|cbt|dt|ft|imt|oas|ptt|rt|soat)-[\w.-]{12,}`,
    String.raw`xox[a-z]-[\w-]{10,}|xapp-[\w-]{10,}`,
    String.raw`[rs]k_(?:live|test)_\w{10,}|whsec_[\w+/=]{12,}`,
    // Google, and JSON Web Tokens of anyone
    String.raw`AIza[\w-]{16,}|ya29\.[\w-]{12,}|GOCSPX-[\w-]{12,}`,
    String.raw`eyJ[\w-]{12,}(?:\.[\w-]*){0,4}`,
    // npm, PyPI, OpenAI and Anthropic, Hugging Face, Telegram, DigitalOcean, SendGrid, age
    String.raw`npm_[A-Za-z0-9]{20,}|pypi-[\w-]{16,}`,
    String.raw`sk-(?=[\w-]{0,200}\d)[\w-]{12,}|hf_[A-Za-z0-9]{16,}`,
    String.raw`(?:bot)?\d{8,10}:AA[\w-]{30,}`,
    // Discord
    String.raw`[MNO][\w-]{22,28}\.[\w-]{5,7}\.[\w-]{20,}`,
    // Tailscale, Vault, Docker, Grafana, Atlassian
    String.raw`tskey-[\w-]{12,}|hv[bs]\.[\w-]{16,}|dckr_\w{2,4}_[\w-]{12,}|gl(?:sa|c)_\w{16,}|AT(?:ATT|BB)[\w=-]{16,}`,
    String.raw`do[oprt]_v1_\w{12,}|SG\.[\w-]{16,}(?:\.[\w-]*)?|AGE-SECRET-KEY-1\w*`,
    // A private key in base64, of any kind; a certificate begins in another way.
    `LS0tLS1CRUdJTi(?!BDRVJUSU|BQVUJMSU)[A-Za-z0-9+/=]{4,}`,
    // PHP and Django call the files of sessions after the cookies that open them.
    '(?:sess_|ci_session|sessionid)[A-Za-z0-9,-]{22,}',
  ].join('|')})`,
  'g',
);

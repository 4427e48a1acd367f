/*
 * Holds the built-in terminal themes as one ordered list, all of them dark. `preset` adds the
 * fields that the entries share, and `colors` builds the palette from three strings of hex
 * colours; only the first entry takes the default theme instead. Both helpers are function
 * declarations and therefore hoisted, which lets the list call them while the module loads; as
 * `const` functions below the list they would throw. An id is what the preferences store as
 * `darkThemeId`, so a renamed theme is no longer found by those who chose it. The preferences test
 * expects exactly 19 entries here.
 */
import type { XtermTheme } from '#contract/terminal-view.ts';
import { defaultTerminalTheme } from '#session/default-terminal-theme.ts';
import type { TerminalThemePreset } from './terminal-theme.ts';

/** In the order of the settings' list. */
export const builtInTerminalThemes: readonly TerminalThemePreset[] = [
  preset('velmora-dark', 'Velmora Dark', defaultTerminalTheme),
  preset(
    'flexoki-dark',
    'Flexoki Dark',
    colors(
      '#100f0f #cecdc3 #cecdc3 #282726',
      '#100f0f #af3029 #66800b #ad8301 #205ea6 #5e409d #24837b #cecdc3',
      '#282726 #d14d41 #879a39 #d0a215 #4385be #8b7ec8 #3aa99f #fffcf0',
    ),
  ),
  preset(
    'kanagawa-wave',
    'Kanagawa Wave',
    colors(
      '#1f1f28 #dcd7ba #c8c093 #2d4f67',
      '#090618 #c34043 #76946a #c0a36e #7e9cd8 #957fb8 #6a9589 #c8c093',
      '#727169 #e82424 #98bb6c #e6c384 #7fb4ca #938aa9 #7aa89f #dcd7ba',
    ),
  ),
  preset(
    'night-owl',
    'Night Owl',
    colors(
      '#011627 #d6deeb #80a4c2 #1d3b53',
      '#011627 #ef5350 #22da6e #addb67 #82aaff #c792ea #21c7a8 #ffffff',
      '#575656 #ef5350 #22da6e #ffeb95 #82aaff #c792ea #7fdbca #ffffff',
    ),
  ),
  preset(
    'hacker-green',
    'Hacker Green',
    colors(
      '#0d0208 #00ff41 #00ff41 #003b00',
      '#000000 #ff0000 #00ff41 #008f11 #005f00 #00ff41 #00ff41 #00ff41',
      '#001100 #ff0000 #00ff41 #00ff41 #00ff41 #00ff41 #00ff41 #ccffcc',
    ),
  ),
  preset(
    'cyberpunk',
    'Cyberpunk',
    colors(
      '#0d0221 #ff006e #ffbe0b #3a0ca3',
      '#0d0221 #ff006e #8338ec #ffbe0b #3a86ff #ff006e #06ffa5 #ffffff',
      '#6c5b7b #ff006e #8338ec #ffbe0b #3a86ff #ff006e #06ffa5 #ffffff',
    ),
  ),
  preset(
    'cobalt2',
    'Cobalt2',
    colors(
      '#132738 #ffffff #ffffff #1e3c41',
      '#000000 #ff5d38 #3ad900 #ffb402 #0088ff #bc3fbc #00d0d0 #d0d0d0',
      '#808080 #ff8070 #66ff00 #ffeb3b #5ba3ff #ff4eff #5ce8e8 #ffffff',
    ),
  ),
  preset(
    'rose-pine',
    'Rose Pine',
    colors(
      '#191724 #e0def4 #f6c6dc #403d52',
      '#191724 #eb6f92 #31748f #f6c177 #9ccfd8 #c4a7e7 #ebbcba #e0def4',
      '#555169 #eb6f92 #31748f #f6c177 #9ccfd8 #c4a7e7 #ebbcba #e0def4',
    ),
  ),
  preset(
    'catppuccin-mocha',
    'Catppuccin Mocha',
    colors(
      '#1e1e2e #cdd6f4 #f5e0dc #313244',
      '#45475a #f38ba8 #a6e3a1 #f9e2af #89b4fa #f5c2de #94e2d5 #cdd6f4',
      '#585b70 #f38ba8 #a6e3a1 #f9e2af #89b4fa #f5c2de #94e2d5 #cdd6f4',
    ),
  ),
  preset(
    'tokyo-night',
    'Tokyo Night',
    colors(
      '#1a1b26 #c0caf5 #7aa2f7 #33467c',
      '#15202b #f7768e #9ece6a #e0af68 #7aa2f7 #bb9af7 #7dcfff #c0caf5',
      '#414868 #f7768e #9ece6a #e0af68 #7aa2f7 #bb9af7 #7dcfff #c0caf5',
    ),
  ),
  preset(
    'gruvbox-dark',
    'Gruvbox Dark',
    colors(
      '#282828 #ebdbb2 #ebdbb2 #504945',
      '#282828 #cc241d #98971a #d79921 #458588 #b16286 #689d6a #a89984',
      '#928374 #fb4934 #b8bb26 #fabd2f #83a598 #d3869b #8ec07c #ebdbb2',
    ),
  ),
  preset(
    'ayu-dark',
    'Ayu Dark',
    colors(
      '#0f1419 #e6e1cf #ffee99 #1f2430',
      '#000000 #ff3333 #86b300 #ffb454 #36a3d9 #f07178 #95e1d3 #ffffff',
      '#323232 #ff6565 #b8e536 #ffc66d #55b4d4 #ff8888 #95e1d3 #ffffff',
    ),
  ),
  preset(
    'material-dark',
    'Material Dark',
    colors(
      '#263238 #eeffff #eeffff #37474f',
      '#000000 #f07178 #c3e88d #ffcb8b #82b1ff #c792ea #89ddff #ffffff',
      '#546e7a #ef5350 #9ccc65 #ffeb3b #42a5f5 #ab47bc #29b6f6 #ffffff',
    ),
  ),
  preset(
    'atom-one-dark',
    'Atom One Dark',
    colors(
      '#282c34 #abb2bf #528b8b #3e4451',
      '#1e1e1e #e06c75 #98c379 #d19a66 #61afef #c678dd #56b6c2 #abb2bf',
      '#5c6370 #e06c75 #98c379 #d19a66 #61afef #c678dd #56b6c2 #ffffff',
    ),
  ),
  preset(
    'solarized-dark',
    'Solarized Dark',
    colors(
      '#002b36 #839496 #839496 #073642',
      '#073642 #dc322f #859900 #b58900 #268bd2 #d33682 #2aa198 #eee8d5',
      '#002b36 #cb4b16 #586e75 #657b83 #839496 #6c71c4 #93a1a1 #fdf6e3',
    ),
  ),
  preset(
    'dracula',
    'Dracula',
    colors(
      '#282a36 #f8f8f2 #f8f8f2 #44475a',
      '#000000 #ff5555 #50fa7b #f1fa8c #61bfff #ff79c6 #8be9fd #bfbfbf',
      '#575b86 #ff6e6e #69ff94 #ffffa5 #8be9fd #ff92df #a4ffff #ffffff',
    ),
  ),
  preset(
    'monokai',
    'Monokai',
    colors(
      '#272822 #f8f8f2 #f8f8f0 #49483e',
      '#272822 #f92672 #a6e22e #e6db74 #66d9ef #ae81ff #a1efe4 #f8f8f2',
      '#75715e #f92672 #a6e22e #e6db74 #66d9ef #ae81ff #a1efe4 #f9f8f5',
    ),
  ),
  preset(
    'nord-dark',
    'Nord Dark',
    colors(
      '#2e3440 #d8dee9 #eceff4 #434c5e',
      '#3b4252 #bf616a #a3be8c #ebcb8b #81a1c1 #b48ead #88c0d0 #d8dee9',
      '#4c566a #bf616a #a3be8c #ebcb8b #81a1c1 #b48ead #88c0d0 #eceff4',
    ),
  ),
  preset('termius-dark', 'Termius Dark', {
    ...colors(
      '#141729 #21b568 #21b568 #21b56880',
      '#343851 #f24e50 #008463 #eca855 #08639f #c13282 #2091f6 #e2e3e8',
      '#8d91a5 #ff7375 #3ed7be #fdc47d #6ba0c3 #ff7dc5 #44a7ff #ffffff',
    ),
    cursorAccent: '#141729',
  }),
];

/**
 * Sets `type` and `dark` together, so a light theme could not be added through this function as it
 * is. `custom` is left out and reads as undefined, while a synced theme has it set to true. The
 * value is passed on without a copy: `velmora-dark` holds the very object that is
 * `defaultTerminalTheme`, and a change to one would show in the other.
 */
function preset(id: string, name: string, value: XtermTheme): TerminalThemePreset {
  return { id, name, type: 'dark', dark: true, value };
}

/** Background, text, cursor and selection; then black, red, green, yellow, blue, magenta, cyan and white, twice. */
function colors(ground: string, normal: string, bright: string): XtermTheme {
  // The position alone decides what a colour is for: '#100f0f #cecdc3 #cecdc3 #282726' gives the
  // background #100f0f, the foreground and the cursor #cecdc3, and the selection #282726. Exactly
  // one space must stand between two colours, since a second one would yield an empty piece and
  // move all later colours by one place. A colour missing at the end becomes an empty string
  // without any error. Eight digits, as in '#21b56880', add an alpha value, here about one half.
  const [background = '', foreground = '', cursor = '', selectionBackground = ''] = ground.split(' ');
  // The order is that of the ANSI colours 0 to 7. In Flexoki Dark the second piece, #af3029, is
  // red and the eighth, #cecdc3, is white. A ninth piece would be dropped silently.
  const [black = '', red = '', green = '', yellow = '', blue = '', magenta = '', cyan = '', white = ''] =
    normal.split(' ');
  // The same order again for the ANSI colours 8 to 15, so the second piece of Flexoki Dark's last
  // string, #d14d41, is the bright red.
  const [
    brightBlack = '',
    brightRed = '',
    brightGreen = '',
    brightYellow = '',
    brightBlue = '',
    brightMagenta = '',
    brightCyan = '',
    brightWhite = '',
  ] = bright.split(' ');
  // The three groups share no key, so their order doesn't matter. Together they give 4 + 8 + 8 =
  // 20 colours. `cursorAccent` is not among them, which is why Termius Dark spreads this result
  // and adds its own.
  return {
    ...{ background, foreground, cursor, selectionBackground },
    ...{ black, red, green, yellow, blue, magenta, cyan, white },
    ...{
      brightBlack,
      brightRed,
      brightGreen,
      brightYellow,
      brightBlue,
      brightMagenta,
      brightCyan,
      brightWhite,
    },
  };
}

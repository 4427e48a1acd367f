import { platform } from '#platform/platform.ts';

/** A provider of models that a profile can start from. */
export interface ProviderPreset {
  id: string;
  name: string;
  baseUrl: string;
  /** Empty: the provider names none by itself. */
  model: string;
  models: readonly string[];
  modelsPath: string;
  apiKeyRequired: boolean;
}

export const AI_OFFICIAL_BUILTIN_PROFILE_ID = 'official';
export const AI_OFFICIAL_BUILTIN_MODELS = ['deepseek-v4.1-flash', 'deepseek-v4-pro'] as const;

const presets: readonly ProviderPreset[] = [
  {
    ...preset('official', 'Velmora Official', ''),
    model: AI_OFFICIAL_BUILTIN_MODELS[0],
    models: AI_OFFICIAL_BUILTIN_MODELS,
    apiKeyRequired: false,
  },
  preset('openai', 'OpenAI', 'https://api.openai.com/v1'),
  preset('deepseek', 'DeepSeek', 'https://api.deepseek.com'),
  preset('opencode', 'OpenCode', 'https://opencode.ai/zen/go/v1'),
  preset('openrouter', 'OpenRouter', 'https://openrouter.ai/api/v1'),
  preset('qwen', 'Qwen', 'https://dashscope.aliyuncs.com/compatible-mode/v1'),
  preset('kimi', 'Kimi', 'https://api.moonshot.cn/v1'),
  preset('glm', 'GLM', 'https://open.bigmodel.cn/api/paas/v4'),
  preset('xiaomi', 'Xiaomi', 'https://token-plan-cn.xiaomimimo.com/v1'),
  { ...preset('ollama', 'Ollama', 'http://127.0.0.1:11434/v1'), apiKeyRequired: false },
  preset('custom', 'Custom', 'https://api.openai.com/v1'),
];

/** All that this build knows, in the order in which they are offered. */
export const builtinProviderPresets = (): ProviderPreset[] =>
  presets.map((each) => (each.id === 'official' ? { ...each, baseUrl: officialAIServiceURL() } : each));

/** Empty where this build knows no official service. */
export const officialAIServiceURL = (): string => platform().build.aiServiceUrl;

/** An unknown one is taken for OpenAI, whose protocol most providers speak. */
export function getBuiltinPreset(id: string): ProviderPreset {
  const all = builtinProviderPresets();
  return (all.find((each) => each.id === id) ?? all[1]) as ProviderPreset;
}

function preset(id: string, name: string, baseUrl: string): ProviderPreset {
  return { id, name, baseUrl, model: '', models: [], modelsPath: '/models', apiKeyRequired: true };
}

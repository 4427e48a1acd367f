import texts from './zh-CN.json' with { type: 'json' };

export default texts;

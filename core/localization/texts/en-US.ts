import texts from './en-US.json' with { type: 'json' };

export default texts;

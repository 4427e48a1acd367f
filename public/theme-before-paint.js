// Runs before the first paint, so that the wrong colours never flash. `ui/theme/app-theme.tsx` keeps the choice here.
const mode = localStorage.getItem('velmora-theme');
if (mode) document.documentElement.dataset.theme = mode;

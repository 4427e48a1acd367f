export { DiagnosticsScreen as default } from '#settings/diagnostics/diagnostics-screen.tsx';

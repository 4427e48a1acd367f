import { Server } from 'lucide-react';
import { createRoot } from 'react-dom/client';
import { VList } from 'virtua';
import '@fontsource-variable/inter/wght.css';

const hosts = Array.from({ length: 5000 }, (_, index) => `web-${index}.example`);

createRoot(document.getElementById('root') as HTMLElement).render(
  <VList style={{ height: '100vh', fontFamily: 'Inter Variable' }}>
    {hosts.map((name) => (
      <div key={name} style={{ display: 'flex', gap: 12, padding: 16 }}>
        <Server />
        <span>{name}</span>
        <button type="button">Open</button>
      </div>
    ))}
  </VList>,
);

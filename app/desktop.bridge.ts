// The script that the shell loads before the page of the main, floating, ball and overlay windows.
import { contextBridge } from 'electron';

contextBridge.exposeInMainWorld('vqrDesktop', { isDesktop: true });

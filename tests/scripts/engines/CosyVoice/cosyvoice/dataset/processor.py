import pyworld

// Random numbers that are the same with every compiler's library.
#pragma once

#include <cstdint>
#include <random>

class Dice
{
  public:
    explicit Dice(std::uint32_t unSeed) : m_engine(unSeed) {}

    int Below(std::size_t nCount) { return int(m_engine() * std::uint64_t(nCount) >> 32); }
    double Between(double dLow, double dHigh) { return dLow + (dHigh - dLow) * (double(m_engine()) / 0x1p32); }
    double Around(double dMiddle, double dReach) { return Between(dMiddle - dReach, dMiddle + dReach); }
    bool Chance(double dShare) { return Between(0, 1) < dShare; }
    // Nearly normal, with a standard deviation of 1.
    double Bell()
    {
        const auto unBytes = std::uint32_t(m_engine());
        return ((unBytes & 255) + (unBytes >> 8 & 255) + (unBytes >> 16 & 255) + (unBytes >> 24) - 510.0) / 147.8;
    }

  private:
    std::mt19937 m_engine;
};
